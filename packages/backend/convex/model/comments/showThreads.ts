/*
 * Builds the list of a file's open or resolved threads with their replies. Threads are read first,
 * within a count and a size limit, and then each takes its replies from an allowance that all
 * threads share.
 */
import { getDocumentSize } from 'convex/values'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { type MemberName, type MemberRef, memberReader } from '../members/memberRefs'
import { takeFitting } from '../rows'
import type { CommentPin } from './tables'
import { MAX_REPLIES, MAX_THREADS, repliesTo } from './threads'

const MAX_THREADS_BYTES = 6 * 1024 * 1024
const MAX_REPLIES_BYTES = 4 * 1024 * 1024
const MAX_REPLIES_IN_ALL = 10_000

interface ShownComment {
  commentId: Id<'comments'>
  author: MemberRef
  body: string
  createdAt: number
}

export interface CommentThread extends ShownComment {
  pin: CommentPin
  replies: ShownComment[]
  resolvedBy?: MemberName
}

/** Oldest first. Of very many resolved ones, those that were resolved last. */
export async function showThreads(ctx: QueryCtx, fileId: Id<'files'>, isResolved: boolean): Promise<CommentThread[]> {
  const readMember = memberReader(ctx)
  const show = async ({ _id: commentId, authorId, body, createdAt }: Doc<'comments'>): Promise<ShownComment> => ({
    commentId,
    author: await readMember(authorId),
    body,
    createdAt,
  })
  // First comments have no `threadId`. Resolved ones are ordered by `resolvedAt`, open ones share
  // its absence and fall back to creation time, so reading backwards gives the latest of either.
  const rows = ctx.db.query('comments').withIndex('by_file_thread_resolved', (q) => {
    const threads = q.eq('fileId', fileId).eq('threadId', undefined)
    return isResolved ? threads.gt('resolvedAt', 0) : threads.eq('resolvedAt', undefined)
  })
  const threads = await takeFitting(rows.order('desc'), MAX_THREADS, MAX_THREADS_BYTES)
  // Must follow the limited read: sorting only arranges the threads that the backward read chose.
  threads.sort((a, b) => a._creationTime - b._creationTime)

  const shown: CommentThread[] = []
  const left = { bytes: MAX_REPLIES_BYTES, replies: MAX_REPLIES_IN_ALL }
  for (const thread of threads) {
    // Read one thread at a time, since each read depends on what is left. Fifty threads with 200
    // replies use up the 10,000, and later threads show none. The count is tested only beforehand,
    // so the last thread served may overshoot it.
    const replies = left.replies > 0 ? await takeFitting(repliesTo(ctx, thread._id), MAX_REPLIES, left.bytes) : []
    left.bytes -= replies.reduce((bytes, reply) => bytes + getDocumentSize(reply), 0)
    left.replies -= replies.length
    const resolver = thread.resolvedBy && (await readMember(thread.resolvedBy))
    shown.push({
      ...(await show(thread)),
      pin: thread.pin ?? { kind: 'file' },
      replies: await Promise.all(replies.map(show)),
      resolvedBy: resolver && { memberId: resolver.memberId, name: resolver.name },
    })
  }
  return shown
}
