/*
 * Adds, resolves, reopens and deletes comments on files. Callers first get a `Located` pair from
 * `requireComment` or `requireThread`, which check access through the comment's file, and pass it
 * on. The changes to single threads keep the file's count of open threads in step through
 * `countOpenComments`; replies and resolved threads don't count.
 */
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuseNotFound } from '../channels/access'
import { countOpenComments, type FileRow, requireFile } from '../files/files'
import { refuse } from '../functions/refuse'
import { mayDelete } from '../messages/access'
import { requirePin } from './pins'
import type { CommentPin } from './tables'

/**
 * Limits open threads per file, not resolved ones.
 */
export const MAX_THREADS = 500
export const MAX_REPLIES = 200
const MAX_BODY_LENGTH = 10_000

type Member = Doc<'members'>
type Located = { comment: Doc<'comments'>; file: FileRow }

export async function requireComment(ctx: QueryCtx, member: Member, commentId: Id<'comments'>): Promise<Located> {
  const comment = (await ctx.db.get(commentId)) ?? refuseNotFound()
  return { comment, file: await requireFile(ctx, member, comment.fileId) }
}

/**
 * Use this rather than `requireComment` before replying, resolving or reopening: those functions
 * don't check for themselves that the comment starts a thread.
 */
export async function requireThread(ctx: QueryCtx, member: Member, commentId: Id<'comments'>): Promise<Located> {
  const found = await requireComment(ctx, member, commentId)
  return found.comment.threadId ? refuse('invalid', "That's a reply. Pass the commentId of its thread.") : found
}

export function repliesTo(ctx: QueryCtx, threadId: Id<'comments'>) {
  return ctx.db.query('comments').withIndex('by_thread', (q) => q.eq('threadId', threadId))
}

export async function addThread(ctx: MutationCtx, author: Member, file: FileRow, body: string, pin: CommentPin) {
  const fields = newComment(author, file, body)
  requireRoomForThread(file)
  await requirePin(ctx, file, pin)
  // Count and insert belong to one mutation, so a failure undoes both.
  await countOpenComments(ctx, file, 1)
  return ctx.db.insert('comments', { ...fields, pin })
}

export async function addReply(ctx: MutationCtx, author: Member, { comment, file }: Located, body: string) {
  const fields = newComment(author, file, body)
  if (comment.resolvedAt !== undefined) refuse('conflict', 'This comment is resolved. Reopen it to reply.')
  // Reads no more than the limit: with 199 replies another fits, with 200 it is refused.
  if ((await repliesTo(ctx, comment._id).take(MAX_REPLIES)).length === MAX_REPLIES) {
    refuse('invalid', `A comment can have at most ${MAX_REPLIES} replies. Start a new one.`)
  }
  return ctx.db.insert('comments', { ...fields, threadId: comment._id })
}

export async function resolveThread(ctx: MutationCtx, member: Member, { comment, file }: Located): Promise<void> {
  // Resolving twice must change nothing, or the open count would drop twice and the first resolver
  // would be overwritten.
  if (comment.resolvedAt !== undefined) return
  await ctx.db.patch(comment._id, { resolvedAt: Date.now(), resolvedBy: member._id })
  await countOpenComments(ctx, file, -1)
}

export async function reopenThread(ctx: MutationCtx, { comment, file }: Located): Promise<void> {
  if (comment.resolvedAt === undefined) return
  // A reopened thread counts as open again, so it has to fit under the limit like a new one.
  requireRoomForThread(file)
  await ctx.db.patch(comment._id, { resolvedAt: undefined, resolvedBy: undefined })
  await countOpenComments(ctx, file, 1)
}

export async function deleteComment(ctx: MutationCtx, member: Member, { comment, file }: Located): Promise<void> {
  if (!(await mayDelete(ctx, member, comment))) {
    refuse('forbidden', 'Only its author, whoever added that agent, or an admin can delete a comment.')
  }
  // A thread takes its replies with it. `addReply` allows no more than `MAX_REPLIES`, so this one
  // read covers them.
  for (const row of [comment, ...(await repliesTo(ctx, comment._id).take(MAX_REPLIES))]) await ctx.db.delete(row._id)
  // Resolving has already taken a thread off the count, and a reply was never on it. Only deleting
  // an open thread lowers it.
  if (!comment.threadId && comment.resolvedAt === undefined) await countOpenComments(ctx, file, -1)
}

/** Gives how many went. */
export async function dropCommentsOn(ctx: MutationCtx, fileId: Id<'files'>, limit: number): Promise<number> {
  // Matches on the file alone, so threads and replies go alike. A result below `limit` means that
  // none are left; otherwise call again. The file's open count isn't adjusted here.
  const rows = await ctx.db
    .query('comments')
    .withIndex('by_file_thread_resolved', (q) => q.eq('fileId', fileId))
    .take(limit)
  for (const row of rows) await ctx.db.delete(row._id)
  return rows.length
}

/**
 * Trimming only serves the test for emptiness; the body is stored with its outer spaces.
 */
function newComment(author: Member, file: FileRow, body: string) {
  if (body.trim() === '') refuse('invalid', 'Write a comment first.')
  if (body.length > MAX_BODY_LENGTH) refuse('invalid', 'A comment can have at most 10,000 characters.')
  return { teamId: file.teamId, fileId: file._id, authorId: author._id, body, createdAt: Date.now() }
}

/**
 * The last thread that fits is added at a count of 499; at 500 it is refused.
 */
function requireRoomForThread(file: FileRow): void {
  if (file.openComments >= MAX_THREADS) {
    refuse('invalid', `A file can have at most ${MAX_THREADS} open comments. Resolve one first.`)
  }
}
