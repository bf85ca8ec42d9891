import { oneOf } from '@varlo/protocol'
import { v } from 'convex/values'
import { showThreads } from './model/comments/showThreads'
import { vCommentPin } from './model/comments/tables'
import {
  addReply,
  addThread,
  deleteComment,
  reopenThread,
  requireComment,
  requireThread,
  resolveThread,
} from './model/comments/threads'
import { findFile, requireFile } from './model/files/files'
import { teamMutation, teamQuery } from './model/functions'
import { KEY_HELP, postOnce } from './model/messages/postKeys'

const fileId = v.id('files')
const commentId = v.id('comments')

export const list = teamQuery({
  scope: 'zozu.read',
  description: "A project file's open or resolved comments with their replies, oldest first.",
  args: { fileId, status: v.optional(oneOf('open', 'resolved')) },
  handler: async (ctx, { fileId, status }) =>
    (await findFile(ctx, ctx.caller, fileId)) ? showThreads(ctx, fileId, status === 'resolved') : [],
})

export const add = teamMutation({
  scope: 'messages.post',
  description: 'Comment on a project file, or on one place in it.',
  args: { fileId, body: v.string(), pin: vCommentPin, idempotencyKey: v.optional(v.string()) },
  help: {
    idempotencyKey: KEY_HELP,
    body: 'Markdown.',
    pin: 'By its kind: file; text with a quote of what a Doc shows, without Markdown marks; page (PDF) with page, x and y; spot (image) with x and y, fractions from 0 to 1; point (canvas) with whole x and y.',
  },
  handler: async (ctx, { fileId, body, pin, idempotencyKey: key }) => {
    const file = await requireFile(ctx, ctx.caller, fileId)
    const posting = { table: 'comments', caller: `${ctx.caller._id} in ${fileId}`, key } as const
    return { commentId: await postOnce(ctx, posting, () => addThread(ctx, ctx.caller, file, body, pin)) }
  },
})

export const reply = teamMutation({
  scope: 'messages.post',
  description: 'Reply to an open comment.',
  args: { commentId, body: v.string(), idempotencyKey: v.optional(v.string()) },
  help: { idempotencyKey: KEY_HELP },
  handler: async (ctx, { commentId, body, idempotencyKey: key }) => {
    const thread = await requireThread(ctx, ctx.caller, commentId)
    const posting = { table: 'comments', caller: `${ctx.caller._id} in ${commentId}`, key } as const
    return { commentId: await postOnce(ctx, posting, () => addReply(ctx, ctx.caller, thread, body)) }
  },
})

export const resolve = teamMutation({
  scope: 'messages.post',
  description: 'Mark a comment as dealt with.',
  args: { commentId },
  handler: async (ctx, { commentId }) =>
    resolveThread(ctx, ctx.caller, await requireThread(ctx, ctx.caller, commentId)),
})

export const reopen = teamMutation({
  scope: 'messages.post',
  description: 'Open a resolved comment again.',
  args: { commentId },
  handler: async (ctx, { commentId }) => reopenThread(ctx, await requireThread(ctx, ctx.caller, commentId)),
})

const remove = teamMutation({
  scope: 'messages.post',
  description: "Delete a comment with its replies, or one reply: your own or your agent's, or any as an admin.",
  args: { commentId },
  handler: async (ctx, { commentId }) =>
    deleteComment(ctx, ctx.caller, await requireComment(ctx, ctx.caller, commentId)),
})

export { remove as delete }
