import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useEffect, useEffectEvent, useState } from 'react'
import { useWatching } from '../../components/control/useWatching'
import { Spinner } from '../../components/Spinner'
import { useNav } from '../../lib/navigation/nav'
import { INBOX_ROUTE } from '../../lib/navigation/routes'
import type { SharedSpace } from '../../lib/room/records'
import { useAct, useSession, useZozuQuery } from '../../lib/session'
import { SpaceScreen } from './SpaceScreen'
import type { SpaceControls } from './screenInputs'
import { isLive, needsView, stageOf } from './spaceStage'
import { useForward } from './useForward'

export function SpaceView({ spaceId }: { spaceId: Id<'spaces'> }) {
  const space = useZozuQuery(api.spaces.get, { spaceId })
  return space ? <OpenSpace space={space} /> : <Spinner>Loading Space…</Spinner>
}

function OpenSpace({ space }: { space: SharedSpace }) {
  const { spaceId } = space
  const { me, members, isAdmin } = useSession()
  const machine = useZozuQuery(api.machines.linked, {})?.find(({ machineId }) => machineId === space.machine?.machineId)
  const { stage, retry } = useStage(space, space.driver?.memberId === me.memberId)
  const owner = machine?.belongsTo
  return (
    <SpaceScreen
      space={space}
      me={me.memberId}
      members={members}
      ownsMachine={owner?.kind === 'person' ? owner.member.memberId === me.memberId : isAdmin}
      isOffline={machine?.online === false}
      stage={stage}
      requests={useZozuQuery(api.spaces.wheelRequests, { spaceId }) ?? []}
      suggestions={useZozuQuery(api.spaces.suggestions, { spaceId }) ?? []}
      actions={useZozuQuery(api.spaces.actions, { spaceId }) ?? []}
      on={{ ...useControls(spaceId), retry }}
    />
  )
}

/** Keeps a view of the Space for as long as it is shown. */
function useStage(space: SharedSpace, isDriver: boolean) {
  const { spaceId } = space
  const grant = useZozuQuery(api.spaces.myView, { spaceId })
  const openView = useAct(api.spaces.openView)
  const closeView = useAct(api.spaces.closeView)
  const watch = useAct(api.spaces.watch)
  const [attempt, setAttempt] = useState(0)
  const forwarded = useForward(grant?.status === 'ready' ? grant.urls : undefined, attempt)
  const open = useEffectEvent(() => void openView({ spaceId }))
  const close = useEffectEvent(() => void closeView({ spaceId }))
  const wanted = grant !== undefined && needsView(space, grant, isDriver) && (isDriver ? 'with input' : 'without')

  useEffect(() => (wanted ? open() : undefined), [wanted])
  useEffect(() => () => close(), [])
  useWatching(isLive(space) ? spaceId : undefined, () => watch({ spaceId }))

  function retry() {
    setAttempt(attempt + 1)
    return openView({ spaceId })
  }
  return { stage: stageOf(space, grant, forwarded), retry }
}

function useControls(spaceId: Id<'spaces'>): Omit<SpaceControls, 'retry'> {
  const nav = useNav()
  const setAccess = useAct(api.spaces.setAccess)
  const take = useAct(api.spaces.takeWheel, { success: 'You have control' })
  const ask = useAct(api.spaces.requestWheel, { success: 'Asked for control' })
  const pass = useAct(api.spaces.passWheel, { success: 'Handed off' })
  const suggest = useAct(api.spaces.suggest, { success: 'Suggested' })
  const stop = useAct(api.spaces.stopSharing, { success: 'Stopped sharing Space' })
  return {
    back: () => nav.go(INBOX_ROUTE),
    setAccess: (access) => setAccess({ spaceId, access }),
    takeWheel: () => take({ spaceId }),
    requestWheel: () => ask({ spaceId }),
    passWheel: (to) => pass({ spaceId, to }),
    answerWheel: useAct(api.spaces.answerWheelRequest),
    suggest: (text) => suggest({ spaceId, text }),
    answerSuggestion: useAct(api.spaces.answerSuggestion),
    stopSharing: () => stop({ spaceId }),
  }
}
