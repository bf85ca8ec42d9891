import { setTimeout as sleep } from 'node:timers/promises'
import { type DrainResult, RUN_CLAIM_MS } from '@varlo/protocol'
import { didNothing, openCodexDeliverer } from '@varlo/protocol/node/codexAppServer'
import type { ZozuClient } from '../client/zozuClient'
import { formatDeliveries, settleTaken, take } from './claims'

// By then the room is about to take the claim back, and would have the message delivered once more.
const READ_WAIT_MS = RUN_CLAIM_MS - 20_000

/** Puts one claim into a Codex session. A failure means that it is to be tried again. */
export async function deliverToCodex(client: ZozuClient, codexHome: string, threadId: string): Promise<DrainResult> {
  const codex = await openCodexDeliverer(codexHome)
  try {
    // The person has quit: a message would start a turn that nobody sees. The keeper leaves the room next.
    if (!(await codex.isLoaded(threadId))) return 'done'
    const turnId = await codex.activeTurn(threadId)
    const taken = await take(client, turnId ? 'mid_task' : 'next_turn')
    if (taken === 'failed') return 'retry'
    // The keeper's watch hears of the run's end too.
    if (taken === 'nothing' || taken === 'ended') return 'done'
    const text = formatDeliveries(taken)
    // Not `codex queue`: after Escape, what is queued waits for the next typed prompt.
    const start = () => codex.start(threadId, text).then(() => true)
    const startInstead = (error: unknown) => (didNothing(error) ? start() : Promise.reject(error))
    // The turn may have ended since we asked.
    const put = turnId ? codex.steer(threadId, turnId, text).catch(startInstead) : start()
    const isTaken = await Promise.race([put, sleep(READ_WAIT_MS, true, { ref: false })]).catch(() => undefined)
    await settleTaken(client, taken, isTaken ? 'ack' : 'release')
    if (isTaken === undefined) return 'retry'
    return !isTaken || taken.waiting > 0 ? 'more' : 'done'
  } finally {
    codex.close()
  }
}

/** Whether the app server of this home holds the thread; nothing when it can't be asked. */
export async function isThreadLoaded(codexHome: string, threadId: string): Promise<boolean | undefined> {
  const codex = await openCodexDeliverer(codexHome).catch(() => undefined)
  return codex
    ?.isLoaded(threadId)
    .catch(() => undefined)
    .finally(codex.close)
}
