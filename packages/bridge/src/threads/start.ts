import { isRuntimeMode, type Received } from '@varlo/protocol'
import { messageOf } from '@varlo/protocol/messageOf'
import { ThreadStartError } from '../adapters/threadTypes'
import { expandHome } from '../platform'
import { allowedAccess, refusesStart } from '../sharing/machineRules'
import { type ThreadNeeds, tell } from './needs'

type Start = Received<'start_thread'>

/** `signal` aborts when the start is no longer wanted, with the reason to give. */
export async function startThread(needs: ThreadNeeds, message: Start, signal: AbortSignal): Promise<void> {
  const failed = { type: 'thread_start_failed', runId: message.runId } as const
  if (!needs.sharing.isOn) return tell(needs, { ...failed, reason: 'sharing_stopped' })
  if (refusesStart(needs.machine, message.startedBy, message.accountable)) {
    return tell(needs, { ...failed, reason: 'owner_only' })
  }
  try {
    await launch(needs, message, signal)
  } catch (error) {
    if (signal.aborted) return tell(needs, { ...failed, reason: String(signal.reason) })
    const reason = error instanceof ThreadStartError ? error.reason : 'launch_failed'
    await tell(needs, { ...failed, reason, detail: messageOf(error) })
  }
}

async function launch(needs: ThreadNeeds, message: Start, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted()
  const { tables, machine } = needs
  const { runId, runtimeMode, access: asked = 'watch' } = message
  const control = needs.control()
  if (!control) throw new ThreadStartError('t3_unavailable', "T3 Code isn't available on this machine.")
  // Both may have been changed while this start waited for its turn.
  const driver = tables.drivers.get(runId) ?? message.startedBy
  let access = tables.access.get(runId) ?? allowedAccess(asked, machine)
  if (runtimeMode !== undefined && !isRuntimeMode(runtimeMode)) {
    throw new ThreadStartError('mode_unsupported', 'Unknown permission mode.')
  }
  const record = (name: string) => {
    tables.starters.set(name, message.startedBy.memberId)
    tables.access.set(name, access)
    return tables.setDriver(name, driver)
  }

  await record(runId)
  await control.start({ ...message, runtimeMode, cwd: expandHome(message.cwd) }, async (threadRef) => {
    signal.throwIfAborted()
    // The limits may have come down while T3 Code was waited for.
    access = allowedAccess(access, machine)
    tables.launched.set(runId, threadRef)
    await record(threadRef)
    await tell(needs, { type: 'thread_bound', runId, threadRef })
    if (access !== asked) await tell(needs, { type: 'thread_access', threadRef, access })
  })
  // The stop may have come before T3 Code knew the thread.
  if (signal.aborted) await control.stop(runId)
}
