import { isAtWork } from '@varlo/protocol/runStates'
import type { BridgeEvents, ThreadReport } from '../adapters/threadTypes'
import type { Outgoing } from '../link/outbox'
import type { RunKeys } from '../runMessages/runKeys'
import type { ThreadDeliveries } from './deliveries'
import { tellMode } from './input'
import { type ThreadNeeds, tell } from './needs'

/** What an adapter calls to tell of its threads. */
export function adapterListeners(
  needs: ThreadNeeds & { runKeys: RunKeys },
  deliveries: ThreadDeliveries,
): { report: ThreadReport; events: BridgeEvents } {
  const { outbox, sharing, runKeys, tables } = needs
  const whileSharing = (message: Outgoing) => void (sharing.isOn && tell(needs, message))
  const confirmsStops = () => outbox.roomTakes('thread_stop_confirmation')
  return {
    report(source, update, { fromThreadSnapshot, ...info } = {}) {
      const { state } = update
      runKeys.threadWorks(source.threadRef, isAtWork(state))
      if (state === 'stopped') deliveries.stop(source.threadRef)
      const isFresh = fromThreadSnapshot && state !== 'unknown' && confirmsStops()
      whileSharing({ type: 'run_state_changed', source, ...update, ...info, fromThreadSnapshot: isFresh || undefined })
    },
    events: {
      threadSnapshotReports: confirmsStops,
      threadApprovalReports: () => outbox.confirmsApprovals,
      t3Status: (status) => whileSharing({ type: 't3_status', ...status }),
      threadClosed(threadRef) {
        runKeys.forget(threadRef)
        deliveries.stop(threadRef)
        whileSharing({ type: 'thread_closed', threadRef })
      },
      threadHearing(threadRef, hearing) {
        if (!outbox.roomTakes('thread_run_messages')) return
        whileSharing({ type: 'run_hearing', source: { kind: 'thread', threadRef }, hearing })
      },
      threadMode(threadId, runtimeMode, modes) {
        tables.modes.set(threadId, { runtimeMode, modes })
        tellMode(needs, threadId).catch(() => {})
      },
      redact: (text) => runKeys.hide(text),
    },
  }
}
