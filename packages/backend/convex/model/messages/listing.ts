import type { PaginationOptions, PaginationResult } from 'convex/server'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { requireLimit } from '../functions/checks'
import { refuse } from '../functions/refuse'
import { type Located, rootOf } from './access'
import { type Page, readCursor } from './paging'
import { type Message, showMessages } from './showing'

// With the limit on a body, this many stay below what one answer may read.
const MAX_LISTED = 100
const AROUND = 25

type ListChoice = { paginationOpts?: PaginationOptions; cursor?: string | null; limit?: number }

/** Of a channel's one sequence, which the room's own lines share: they don't show their number. */
export type Span = { messages: Message[]; firstSeq?: number; lastSeq?: number }

export type Stretch = { messages: Message[]; hasOlder: boolean; hasNewer: boolean }

export async function listMessages(
  ctx: QueryCtx,
  viewer: Doc<'members'>,
  channel: Doc<'channels'>,
  { paginationOpts, cursor, limit = MAX_LISTED }: ListChoice,
): Promise<Message[] | Page<Message> | PaginationResult<Message>> {
  const show = (messages: Doc<'messages'>[]) => showMessages(ctx, viewer, channel, messages)
  if (paginationOpts) {
    const numItems = Math.min(paginationOpts.numItems, MAX_LISTED)
    const result = await newestFirst(ctx, channel._id).paginate({ ...paginationOpts, numItems })
    return { ...result, page: await show(result.page) }
  }
  requireLimit(limit, MAX_LISTED)
  if (cursor === undefined) return show((await newestFirst(ctx, channel._id).take(limit)).reverse())
  const found = await newestFirst(ctx, channel._id, readCursor(cursor)).take(limit + 1)
  const page = found.slice(0, limit)
  return { page: await show(page), isDone: found.length <= limit, continueCursor: String(page.at(-1)?.seq ?? 0) }
}

/**
 * Up to `limit` messages, oldest first: the newest through one number, or the first after one. Once there are so many,
 * no later post has it read again.
 */
export async function spanOf(
  ctx: QueryCtx,
  viewer: Doc<'members'>,
  channel: Doc<'channels'>,
  { upTo, after, limit }: { upTo?: number; after?: number; limit: number },
): Promise<Span> {
  if ((upTo === undefined) === (after === undefined)) refuse('invalid', 'Pass either upTo or after.')
  requireLimit(limit, MAX_LISTED)
  const found =
    after === undefined
      ? (await newestFirst(ctx, channel._id, (upTo ?? 0) + 1).take(limit)).reverse()
      : await oldestFirst(ctx, channel._id, after).take(limit)
  const messages = await showMessages(ctx, viewer, channel, found)
  return { messages, firstSeq: found[0]?.seq, lastSeq: found.at(-1)?.seq }
}

export async function stretchAround(
  ctx: QueryCtx,
  viewer: Doc<'members'>,
  { message, channel }: Located,
): Promise<Stretch> {
  // A reply that was also posted in the channel has a place of its own there.
  const middle = message.inChannel ? message : await rootOf(ctx, message)
  const older = await newestFirst(ctx, channel._id, middle.seq).take(AROUND + 1)
  const newer = await oldestFirst(ctx, channel._id, middle.seq).take(AROUND + 1)
  const messages = [...older.slice(0, AROUND).reverse(), middle, ...newer.slice(0, AROUND)]
  return {
    messages: await showMessages(ctx, viewer, channel, messages),
    hasOlder: older.length > AROUND,
    hasNewer: newer.length > AROUND,
  }
}

export function newestFirst(ctx: QueryCtx, channelId: Id<'channels'>, beforeSeq = Number.MAX_SAFE_INTEGER) {
  return ctx.db
    .query('messages')
    .withIndex('by_channel_inChannel_seq', (q) =>
      q.eq('channelId', channelId).eq('inChannel', true).lt('seq', beforeSeq),
    )
    .order('desc')
}

function oldestFirst(ctx: QueryCtx, channelId: Id<'channels'>, afterSeq: number) {
  return ctx.db
    .query('messages')
    .withIndex('by_channel_inChannel_seq', (q) =>
      q.eq('channelId', channelId).eq('inChannel', true).gt('seq', afterSeq),
    )
}
