import { isRuntimeMode, type Received } from '@varlo/protocol'
import { messageOf } from '@varlo/protocol/messageOf'
import { ThreadStartError } from '../adapters/threadTypes'
import { expandHome } from '../platform'
import { allowedAccess, refusesStart } from '../sharing/machineRules'
import { type ThreadNeeds, tell } from './needs'

type Start = Received<'start_thread'>

export async function startThread(needs: ThreadNeeds, message: Start): Promise<void> {
  const failed = { type: 'thread_start_failed', runId: message.runId } as const
  if (!needs.sharing.isOn) return tell(needs, { ...failed, reason: 'sharing_stopped' })
  if (refusesStart(needs.machine, message.startedBy, message.accountable)) {
    return tell(needs, { ...failed, reason: 'owner_only' })
  }
  try {
    await launch(needs, message)
  } catch (error) {
    const reason = error instanceof ThreadStartError ? error.reason : 'launch_failed'
    await tell(needs, { ...failed, reason, detail: messageOf(error) })
  }
}

async function launch(needs: ThreadNeeds, message: Start): Promise<void> {
  const { tables, machine } = needs
  const { runId, startedBy, runtimeMode, access: asked = 'watch' } = message
  const control = needs.control()
  if (!control) throw new ThreadStartError('t3_unavailable', "T3 Code isn't available on this machine.")
  let access = allowedAccess(asked, machine)
  if (runtimeMode !== undefined && !isRuntimeMode(runtimeMode)) {
    throw new ThreadStartError('mode_unsupported', 'Unknown permission mode.')
  }
  const record = (name: string) => {
    tables.starters.set(name, startedBy.memberId)
    tables.access.set(name, access)
    return tables.setDriver(name, startedBy)
  }

  await record(runId)
  await control.start({ ...message, runtimeMode, cwd: expandHome(message.cwd) }, async (threadRef) => {
    // The limits may have come down while T3 Code was waited for.
    access = allowedAccess(access, machine)
    tables.launched.set(runId, threadRef)
    await record(threadRef)
    await tell(needs, { type: 'thread_bound', runId, threadRef })
    if (access !== asked) await tell(needs, { type: 'thread_access', threadRef, access })
  })
}
