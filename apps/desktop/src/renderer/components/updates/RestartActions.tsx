import { api } from '@varlo/backend/api'
import { waitAtMost } from '@varlo/protocol/waitAtMost'
import { type ReactNode, use, useEffect, useRef } from 'react'
import type { RestartCost } from '../../../shared/updateSpec'
import { type Call, CallContext } from '../../lib/call/callContext'
import { useSoftZozuQuery } from '../../lib/session'
import { restartTerminals, restartToUpdate } from '../../lib/updates/updates'

// Offline, the room never hears that we left.
const LEAVE_WAIT_MS = 5000

export interface RestartActions {
  /** What a restart would end at this moment. */
  cost(): Promise<RestartCost>
  leaveCall(): Promise<unknown>
  /** True when the app will restart. */
  restart(): Promise<boolean>
}

type Content = { children: (actions: RestartActions) => ReactNode }

const WITHOUT_CALL: RestartActions = {
  cost: async () => ({ call: null, terminals: await restartTerminals() }),
  leaveCall: async () => {},
  restart: restartToUpdate,
}

/** Works outside a team too, where there is no call. */
export function WithRestartActions({ children }: Content) {
  const call = use(CallContext)
  return call ? <WithCall call={call}>{children}</WithCall> : children(WITHOUT_CALL)
}

function WithCall({ call, children }: Content & { call: Call }) {
  const isInCall = call.status !== 'idle'
  const channels = useSoftZozuQuery(api.channels.conversations, isInCall ? {} : 'skip')
  const latest = useRef<RestartCost['call']>(null)
  useEffect(() => {
    const { kind, name = '' } = channels?.find(({ channelId }) => channelId === call.channelId) ?? {}
    latest.current = isInCall ? { name: kind === 'channel' ? `#${name}` : name, direct: kind === 'direct' } : null
  })

  return children({
    async cost() {
      const terminals = await restartTerminals()
      return { call: latest.current, terminals }
    },
    leaveCall: () => waitAtMost(call.leave(), LEAVE_WAIT_MS),
    restart: restartToUpdate,
  })
}
