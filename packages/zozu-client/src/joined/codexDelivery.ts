import type { DrainResult } from '@varlo/protocol'
import { openCodexDeliverer } from '@varlo/protocol/node/codexAppServer'
import type { ZozuClient } from '../client/zozuClient'
import { formatDeliveries, settleTaken, take } from './claims'

/** Puts one claim into a Codex session. A failure means that it is to be tried again. */
export async function deliverToCodex(client: ZozuClient, codexHome: string, threadId: string): Promise<DrainResult> {
  const codex = await openCodexDeliverer(codexHome)
  try {
    const turnId = await codex.activeTurn(threadId)
    const taken = await take(client, turnId ? 'mid_task' : 'next_turn')
    if (taken === 'failed') return 'retry'
    // The keeper's watch hears of the run's end too.
    if (taken === 'nothing' || taken === 'ended') return 'done'
    const text = formatDeliveries(taken)
    const queue = () => codex.queue(threadId, text)
    try {
      // The turn may have ended since we asked.
      await (turnId ? codex.steer(threadId, turnId, text).catch(queue) : queue())
    } catch {
      await settleTaken(client, taken, 'release')
      return 'retry'
    }
    await settleTaken(client, taken, 'ack')
    return taken.waiting > 0 ? 'more' : 'done'
  } finally {
    codex.close()
  }
}
