import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { changeReadState, ownPastPoint, readPointOf } from './readStates'

const MAX_COUNT = 100
// The room limits the ranges that one function reads as well, to an eighth of its rows.
const ROWS_FOR_RANGES = 15
const MAX_MENTIONS_UNSEEN_AGAIN = 1_000

/** Rows that one answer may still read for its counts: past the room's limits the whole query would be refused. */
export type Allowance = { rows: number }

export function newAllowance(): Allowance {
  return { rows: 10_000 }
}

/**
 * Counts are made when they are read, so a post writes nothing for each member. Every post has each window count all its
 * channels again, so this goes by the messages' numbers, and reads only those that don't count.
 */
export async function countUnread(
  ctx: QueryCtx,
  reader: Reader,
  head: Doc<'channelHeads'>,
  allowance: Allowance,
): Promise<number> {
  if (allowance.rows <= 0) return 1
  allowance.rows -= ROWS_FOR_RANGES
  const { memberId, channelId, readSeq } = reader
  const first = await marksPast(ctx, reader).first()
  if (!first) return 0
  const deleted = await ctx.db
    .query('deletedMarks')
    .withIndex('by_channel_seq', (q) => q.eq('channelId', channelId).gt('seq', first.seq))
    .take(MAX_COUNT)
  const readOwn = reader.ownPast === undefined ? await ownPastPoint(ctx, memberId, channelId, readSeq, MAX_COUNT) : []
  allowance.rows -= deleted.length + readOwn.length
  // Messages from before they were numbered have no number.
  if (!first.number || deleted.length === MAX_COUNT || readOwn.length === MAX_COUNT)
    return countOneByOne(ctx, reader, allowance)
  const own = reader.ownPast ?? readOwn.length
  return Math.min((head.posted ?? 0) - first.number + 1 - deleted.length - own, MAX_COUNT)
}

export async function countMentions(ctx: QueryCtx, reader: Reader, allowance: Allowance): Promise<number> {
  const mentions = await mentionsPast(ctx, reader, false).take(allowance.rows > 0 ? MAX_COUNT : 1)
  allowance.rows -= mentions.length
  return mentions.length
}

/** A run that a member drives is someone else to them. */
export function isNewsTo(memberId: Id<'members'>, mark: Doc<'messageMarks'>): boolean {
  return mark.byRun || mark.authorId !== memberId
}

export async function markUnreadFrom(ctx: MutationCtx, memberId: Id<'members'>, from: Doc<'messages'>): Promise<void> {
  const { channelId } = from
  const readSeq = Math.min(from.seq - 1, await readPointOf(ctx, memberId, channelId))
  await changeReadState(ctx, memberId, channelId, { readSeq })
  const seen = mentionsPast(ctx, { memberId, channelId, readSeq: from.seq - 1 }, true)
  for (const mention of await seen.take(MAX_MENTIONS_UNSEEN_AGAIN)) await ctx.db.patch(mention._id, { seen: false })
}

type Reader = Pick<Doc<'readStates'>, 'memberId' | 'channelId' | 'readSeq' | 'ownPast'>

async function countOneByOne(ctx: QueryCtx, reader: Reader, allowance: Allowance): Promise<number> {
  let count = 0
  for await (const mark of marksPast(ctx, reader)) {
    if (isNewsTo(reader.memberId, mark)) count++
    if (--allowance.rows <= 0) return Math.max(count, 1)
    if (count === MAX_COUNT) break
  }
  return count
}

function marksPast(ctx: QueryCtx, { channelId, readSeq }: Reader) {
  return ctx.db
    .query('messageMarks')
    .withIndex('by_channel_seq', (q) => q.eq('channelId', channelId).gt('seq', readSeq))
}

function mentionsPast(ctx: QueryCtx, { memberId, channelId, readSeq }: Reader, seen: boolean) {
  return ctx.db
    .query('mentions')
    .withIndex('by_member_channel_seen_seq', (q) =>
      q.eq('memberId', memberId).eq('channelId', channelId).eq('seen', seen).gt('seq', readSeq),
    )
}
