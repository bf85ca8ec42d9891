import type { ReadMark, ReadMemory } from './readThrough'

/** Only a mark that the room took is remembered, so that a refused one goes again at the next check. */
export async function sendReadMark<Id extends string>(
  memory: ReadMemory<Id>,
  { messageId, seq }: ReadMark<Id>,
  send: (messageId: Id) => Promise<unknown>,
  isGone: (error: unknown) => boolean,
): Promise<'skipped' | 'sent' | 'gone' | 'failed'> {
  if (seq <= Math.max(memory.marked, memory.pending ?? 0)) return 'skipped'
  memory.pending = seq
  try {
    await send(messageId)
    memory.marked = Math.max(memory.marked, seq)
    return 'sent'
  } catch (error) {
    if (!isGone(error)) return 'failed'
    memory.seen.set(seq, undefined)
    return 'gone'
  } finally {
    if (memory.pending === seq) memory.pending = undefined
  }
}
