import { isAccess, isRuntimeMode, type Received } from '@varlo/protocol'
import { messageOf } from '@varlo/protocol/messageOf'
import { ThreadStartError } from '../adapters/threadTypes'
import { expandHome } from '../platform'
import { allowedAccess, refusesStart } from '../sharing/machineRules'
import { type ThreadNeeds, tell } from './needs'

type Start = Received<'start_thread'>

/** From now on who may do what can change, also while the start waits for its turn. One made again keeps what changed. */
export function expectThread({ tables, machine }: ThreadNeeds, message: Start): void {
  const { runId, startedBy, access = 'watch', accountable } = message
  if (tables.starters.has(runId) || !isAccess(access) || refusesStart(machine, startedBy, accountable)) return
  tables.starters.set(runId, startedBy.memberId)
  tables.access.set(runId, allowedAccess(access, machine))
  tables.drivers.set(runId, startedBy)
}

/** `signal` aborts when the start is no longer wanted, with the reason to give. */
export async function startThread(needs: ThreadNeeds, message: Start, signal: AbortSignal): Promise<void> {
  const { sharing, machine } = needs
  const refuse = async (reason: string, detail?: string) => {
    // Nobody knows what T3 Code makes of it, so the room asks the next bridge.
    if (!sharing.isClosing) await tell(needs, { type: 'thread_start_failed', runId: message.runId, reason, detail })
  }
  if (!sharing.isOn) return refuse('sharing_stopped')
  if (refusesStart(machine, message.startedBy, message.accountable)) return refuse('owner_only')
  try {
    await launch(needs, message, signal)
  } catch (error) {
    if (signal.aborted) return refuse(String(signal.reason))
    await refuse(error instanceof ThreadStartError ? error.reason : 'launch_failed', messageOf(error))
  }
}

async function launch(needs: ThreadNeeds, message: Start, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted()
  const { tables, machine } = needs
  const { runId, runtimeMode, access: asked = 'watch' } = message
  const control = needs.control()
  if (!control) throw new ThreadStartError('t3_unavailable', "T3 Code isn't available on this machine.")
  // A level off the scale fails here, before anything runs.
  allowedAccess(asked, machine)
  if (runtimeMode !== undefined && !isRuntimeMode(runtimeMode)) {
    throw new ThreadStartError('mode_unsupported', 'Unknown permission mode.')
  }

  await tables.save()
  const request = { ...message, runtimeMode, cwd: expandHome(message.cwd), wanted: () => !signal.aborted }
  try {
    await control.start(request, async (threadRef) => {
      signal.throwIfAborted()
      // Both may have changed while T3 Code was waited for, and the limits too.
      const access = allowedAccess(tables.access.get(runId) ?? asked, machine)
      await tables.bind(runId, threadRef, access)
      await tell(needs, { type: 'thread_bound', runId, threadRef })
      if (access !== asked) await tell(needs, { type: 'thread_access', threadRef, access })
    })
  } finally {
    // The stop may have come before T3 Code knew the thread. One that it doesn't know needs none.
    if (signal.aborted && tables.launched.has(runId)) await control.stop(runId).catch(() => {})
  }
}
