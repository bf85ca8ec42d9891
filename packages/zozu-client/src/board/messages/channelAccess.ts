import { messageOf } from '@varlo/protocol/messageOf'
import { CliError } from '../../errors'
import type { Run } from '../run'
import { isAccessRefusal } from '../sides/room'

/**
 * The room answers alike for a message that was deleted and for one that the bridge may no longer read. So nothing
 * counts as deleted until this has passed. When the channel is lost it stops the run, and throws.
 */
export async function confirmChannelAccess(run: Run): Promise<void> {
  await readChannel(run, () => run.room.call('messages.list', { channelId: run.options.varloChannelId, limit: 1 }))
}

/** For reading the channel itself, which the room refuses only to whoever has lost it. */
export async function readChannel<T>(run: Run, read: () => Promise<T>): Promise<T> {
  try {
    return await read()
  } catch (error) {
    stopIfAccessIsLost(run, error)
    throw error
  }
}

export function stopIfAccessIsLost(run: Run, error: unknown): void {
  if (!isAccessRefusal(error) || run.isStopped) return
  const sentence = `The bridge has no access to the room's channel: ${messageOf(error)} Let it in, then start it again.`
  run.lostAccess = new CliError('no_access', sentence, { cause: error })
  run.stop()
}
