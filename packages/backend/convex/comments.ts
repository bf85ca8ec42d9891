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
  args: { fileId, body: v.string(), pin: vCommentPin },
  help: {
    body: 'Markdown.',
    pin: 'By its kind: file; text with a quote of what a Doc shows, without Markdown marks; page (PDF) with page, x and y; spot (image) with x and y, fractions from 0 to 1; point (canvas) with whole x and y.',
  },
  handler: async (ctx, { fileId, body, pin }) => ({
    commentId: await addThread(ctx, ctx.caller, await requireFile(ctx, ctx.caller, fileId), body, pin),
  }),
})

export const reply = teamMutation({
  scope: 'messages.post',
  description: 'Reply to an open comment.',
  args: { commentId, body: v.string() },
  handler: async (ctx, { commentId, body }) => ({
    commentId: await addReply(ctx, ctx.caller, await requireThread(ctx, ctx.caller, commentId), body),
  }),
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
