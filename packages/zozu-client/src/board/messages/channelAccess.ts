import type { Run } from '../run'
import { isAccessRefusal } from '../sides/room'

/**
 * The room answers alike for a message that was deleted and for one that the bridge may no longer read. So nothing
 * counts as deleted until this has passed. When the channel is lost it stops the run, and throws.
 */
export async function confirmChannelAccess(run: Run): Promise<void> {
  try {
    await run.room.call('messages.list', { channelId: run.options.varloChannelId, limit: 1 })
  } catch (error) {
    stopIfAccessIsLost(run, error)
    throw error
  }
}

export function stopIfAccessIsLost(run: Run, error: unknown): void {
  if (!isAccessRefusal(error)) return
  run.report(error)
  run.stop()
}
