import type { PaginationOptions, PaginationResult } from 'convex/server'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { requireLimit } from '../functions/checks'
import { type Located, rootOf } from './access'
import { type Page, readCursor } from './paging'
import { type Message, showMessages } from './showing'

// With the limit on a body, this many stay below what one answer may read.
const MAX_LISTED = 100
const AROUND = 25

type ListChoice = { paginationOpts?: PaginationOptions; cursor?: string | null; limit?: number }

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

export async function stretchAround(
  ctx: QueryCtx,
  viewer: Doc<'members'>,
  { message, channel }: Located,
): Promise<Stretch> {
  // A reply that was also posted in the channel has a place of its own there.
  const middle = message.inChannel ? message : await rootOf(ctx, message)
  const older = await newestFirst(ctx, channel._id, middle.seq).take(AROUND + 1)
  const newer = await ctx.db
    .query('messages')
    .withIndex('by_channel_inChannel_seq', (q) =>
      q.eq('channelId', channel._id).eq('inChannel', true).gt('seq', middle.seq),
    )
    .take(AROUND + 1)
  const messages = [...older.slice(0, AROUND).reverse(), middle, ...newer.slice(0, AROUND)]
  return {
    messages: await showMessages(ctx, viewer, channel, messages),
    hasOlder: older.length > AROUND,
    hasNewer: newer.length > AROUND,
  }
}

function newestFirst(ctx: QueryCtx, channelId: Id<'channels'>, beforeSeq = Number.MAX_SAFE_INTEGER) {
  return ctx.db
    .query('messages')
    .withIndex('by_channel_inChannel_seq', (q) =>
      q.eq('channelId', channelId).eq('inChannel', true).lt('seq', beforeSeq),
    )
    .order('desc')
}
