import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'

export const PAGE_CHUNKS = 64

export function chunksAfter(ctx: QueryCtx, terminalId: Id<'terminals'>, afterSeq: number) {
  return ctx.db
    .query('terminalChunks')
    .withIndex('by_terminal_seq', (q) => q.eq('terminalId', terminalId).gt('seq', afterSeq))
}

/** Every typed key comes through here. An open-ended read would fetch megabytes ahead where one chunk is enough. */
export async function* newestFirst(
  ctx: QueryCtx,
  terminalId: Id<'terminals'>,
  lastSeq = Number.MAX_SAFE_INTEGER - 1,
): AsyncGenerator<Doc<'terminalChunks'>> {
  for (let [beforeSeq, count] = [lastSeq + 1, 1]; ; count = Math.min(count * 4, PAGE_CHUNKS)) {
    const chunks = await ctx.db
      .query('terminalChunks')
      .withIndex('by_terminal_seq', (q) => q.eq('terminalId', terminalId).lt('seq', beforeSeq))
      .order('desc')
      .take(count)
    yield* chunks
    const oldest = chunks[count - 1]
    if (!oldest) return
    beforeSeq = oldest.seq
  }
}
