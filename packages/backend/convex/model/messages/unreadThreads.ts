import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { readPointOf } from '../channels/readStates'
import { isNewsTo } from '../channels/unread'
import { type Page, readCursor } from './paging'
import { type Message, messageShower } from './showing'
import { replyMarks } from './threads'

const MAX_NEW_REPLIES = 20
const MAX_REPLIES_LOOKED_AT = 100
const MAX_THREADS_LOOKED_AT = 200

export type UnreadThread = { message: Message; newReplies: number; moreNew: boolean; firstNewSeq: number }

/** The cursor is the last thread's newest reply: it changes when a reply moves a thread, and so the window notices. */
export async function unreadThreadsIn(
  ctx: QueryCtx,
  viewer: Doc<'members'>,
  channel: Doc<'channels'>,
  { cursor, limit }: { cursor?: string | null; limit: number },
): Promise<Page<UnreadThread>> {
  const readSeq = await readPointOf(ctx, viewer._id, channel._id)
  const before = readCursor(cursor) ?? Number.MAX_SAFE_INTEGER
  const threads = ctx.db
    .query('messageThreads')
    .withIndex('by_channel_lastReplySeq', (q) =>
      q.eq('channelId', channel._id).gt('lastReplySeq', readSeq).lt('lastReplySeq', before),
    )
    .order('desc')
  const show = messageShower(ctx, viewer, channel)
  const page: UnreadThread[] = []
  let continueCursor = cursor ?? ''
  let lookedAt = 0
  for await (const { rootId, lastReplySeq } of threads) {
    const marks = await replyMarks(ctx, rootId, readSeq).take(MAX_REPLIES_LOOKED_AT)
    const news = marks.filter((mark) => isNewsTo(viewer._id, mark))
    const [first] = news
    if ((first && page.length === limit) || ++lookedAt > MAX_THREADS_LOOKED_AT) {
      return { page, isDone: false, continueCursor }
    }
    continueCursor = String(lastReplySeq)
    const root = first && (await ctx.db.get(rootId))
    if (!root) continue
    const counts = { newReplies: Math.min(news.length, MAX_NEW_REPLIES), moreNew: news.length > MAX_NEW_REPLIES }
    page.push({ message: await show(root), ...counts, firstNewSeq: first.seq })
  }
  return { page, isDone: true, continueCursor }
}
