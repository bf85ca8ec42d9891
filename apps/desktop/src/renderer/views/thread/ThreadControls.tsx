import { api } from '@varlo/backend/api'
import { WheelControls } from '../../components/control/WheelControls'
import { ModeChip } from '../../components/work/RunMode'
import type { AgentThread, WheelRequest } from '../../lib/room/records'
import { useAct, useSession } from '../../lib/session'
import { ThreadAccessMenu } from './ThreadAccessMenu'
import type { ThreadFacts } from './threadFacts'

/** The header's right end. The driver hands off in the menu. */
export function ThreadControls({ facts, requests }: { facts: ThreadFacts; requests: WheelRequest[] }) {
  const { me, members } = useSession()
  const { thread, wheel, canDrive, isDriver } = facts
  const { runId } = thread
  const take = useAct(api.threads.takeWheel, { success: 'You have control' })
  const ask = useAct(api.threads.requestWheel, { success: 'Asked for control' })
  const pass = useAct(api.threads.passWheel, { success: 'Handed off' })
  return (
    <>
      {canDrive && !isDriver && (
        <WheelControls
          wheel={wheel}
          me={me.memberId}
          members={members}
          requests={requests}
          onTake={() => take({ runId })}
          onAsk={() => ask({ runId })}
          onPass={(to) => pass({ runId, to })}
        />
      )}
      <ThreadMode thread={thread} />
      <ThreadAccessMenu facts={facts} onPass={(to) => pass({ runId, to })} />
    </>
  )
}

/** A thread that simply asks before acting shows no chip. */
function ThreadMode({ thread }: { thread: AgentThread }) {
  const { runtimeMode: mode, runtimeModePending: pending = mode } = thread
  const { runtimeModeLoweredFrom: loweredFrom, runtimeModeOverCap: overCap } = thread
  if (!overCap && !(thread.open && (mode !== 'approval-required' || loweredFrom || pending !== mode))) return null
  const origin = { setBy: thread.runtimeModeSetBy, setAt: thread.runtimeModeSetAt, loweredFrom }
  return <ModeChip mode={mode} pending={pending} overCap={overCap} {...origin} />
}
