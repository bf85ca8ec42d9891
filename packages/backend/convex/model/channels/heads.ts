import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { timeAfter } from '../../lib/durations'

export async function getHead(ctx: QueryCtx, channelId: Id<'channels'>): Promise<Doc<'channelHeads'>> {
  const head = await ctx.db
    .query('channelHeads')
    .withIndex('by_channel', (q) => q.eq('channelId', channelId))
    .first()
  if (!head) throw new Error("A channel's head is missing.")
  return head
}

/** The next place in a channel's one sequence. */
export async function takeNextPlace(
  ctx: MutationCtx,
  channelId: Id<'channels'>,
  what: 'message' | 'room line',
): Promise<{ seq: number; postedAt: number }> {
  const head = await getHead(ctx, channelId)
  const seq = head.seq + 1
  const postedAt = timeAfter(head.lastAt, Date.now())
  await ctx.db.patch(head._id, {
    seq,
    lastAt: postedAt,
    ...(what === 'message' && { lastSeq: seq, posted: (head.posted ?? 0) + 1 }),
  })
  return { seq, postedAt }
}
