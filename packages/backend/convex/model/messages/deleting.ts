import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { dropA2aCopies } from '../a2a/ending'
import { deliveriesOf } from '../agents/deliveries'
import { ownChanged } from '../channels/readStates'
import { keepsBytes } from '../files/files'
import { dropPreviewImages } from '../previews/previews'
import { dropRunMessages } from '../runs/waitingMessages'
import { alertsAbout } from './alerts'
import { mentionsBy } from './mentions'
import { reactionsTo } from './reactions'
import { forgetWords } from './search'
import { countReplyOut, findThread } from './threads'
import { dropFile } from './uploads'

export async function deleteMessage(ctx: MutationCtx, message: Doc<'messages'>): Promise<void> {
  const { _id: messageId, rootId } = message
  await dropTraces(ctx, message)
  if (await findThread(ctx, messageId)) return leavePlaceholder(ctx, message)
  await ctx.db.delete(messageId)
  if (rootId) await countReplyOut(ctx, rootId)
}

async function dropTraces(ctx: MutationCtx, message: Doc<'messages'>): Promise<void> {
  const { _id: messageId, channelId, seq, attachments, previews = [] } = message
  const rows = await Promise.all([
    ctx.db
      .query('messageMarks')
      .withIndex('by_channel_seq', (q) => q.eq('channelId', channelId).eq('seq', seq))
      .take(1),
    reactionsTo(ctx, messageId),
    mentionsBy(ctx, messageId),
    alertsAbout(ctx, messageId),
    deliveriesOf(ctx, messageId),
  ])
  for (const row of rows.flat()) await ctx.db.delete(row._id)
  for (const mark of rows[0]) {
    await ctx.db.insert('deletedMarks', { channelId, seq })
    if (!mark.byRun) await ownChanged(ctx, mark, -1)
  }
  for (const { storageId } of attachments) if (!(await keepsBytes(ctx, storageId))) await dropFile(ctx, storageId)
  await dropPreviewImages(ctx, previews)
  await forgetWords(ctx, messageId)
  await dropRunMessages(ctx, messageId)
  if (message.a2aRuns) await dropA2aCopies(ctx, messageId)
}

function leavePlaceholder(ctx: MutationCtx, message: Doc<'messages'>): Promise<void> {
  const { teamId, channelId, seq, inChannel, authorId, asRun, postedAt, editedAt } = message
  return ctx.db.replace(message._id, {
    ...{ teamId, channelId, seq, inChannel, authorId, asRun, postedAt, editedAt },
    deletedAt: Date.now(),
    wasRepliedTo: true,
    body: '',
    format: 'markdown',
    attachments: [],
    mentionedTasks: [],
    mentionedRuns: [],
    addressedRuns: [],
  })
}
