import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'

type Message = Doc<'messages'>

/** A member, or a run that speaks for one. */
type Writer = Pick<Message, 'authorId' | 'asRun'>

/** What someone wrote last before a message among the replies of the same thread, or else in the channel itself. */
export async function lastWordsOf(ctx: QueryCtx, writer: Writer, message: Message): Promise<Message | null> {
  const mark = await marksOf(ctx, writer, message).first()
  return mark && messageAt(ctx, mark)
}

/** Whether someone posted more than `most` times there since then. */
export async function hasPostedMore(ctx: QueryCtx, writer: Writer, message: Message, most: number, since: number) {
  const marks = await marksOf(ctx, writer, message).take(most + 1)
  return marks.filter(({ postedAt }) => postedAt > since).length > most
}

/** The last first. */
function marksOf(ctx: QueryCtx, { authorId, asRun }: Writer, { channelId, rootId, seq }: Message) {
  const byRun = asRun !== undefined
  return ctx.db
    .query('messageMarks')
    .withIndex('by_thread_author', (q) =>
      q.eq('channelId', channelId).eq('rootId', rootId).eq('authorId', authorId).eq('byRun', byRun).lt('seq', seq),
    )
    .order('desc')
}

function messageAt(ctx: QueryCtx, { channelId, rootId, seq }: Doc<'messageMarks'>): Promise<Message | null> {
  const messages = ctx.db.query('messages')
  const there = rootId
    ? messages.withIndex('by_root_seq', (q) => q.eq('rootId', rootId).eq('seq', seq))
    : messages.withIndex('by_channel_inChannel_seq', (q) =>
        q.eq('channelId', channelId).eq('inChannel', true).eq('seq', seq),
      )
  return there.first()
}
