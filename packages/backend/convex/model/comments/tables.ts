/*
 * Defines the one table that holds both threads and replies: a row with `threadId` is a reply, one
 * without starts a thread.
 */
import { defineTable } from 'convex/server'
import { type Infer, v } from 'convex/values'

const place = { x: v.number(), y: v.number() }
const context = v.optional(v.string())

/**
 * Only shapes are fixed here. `requirePin` checks the ranges: fractions for `page` and `spot`,
 * whole numbers for `point`.
 */
export const vCommentPin = v.union(
  v.object({ kind: v.literal('file') }),
  v.object({ kind: v.literal('text'), quote: v.string(), prefix: context, suffix: context }),
  v.object({ kind: v.literal('page'), page: v.number(), ...place }),
  v.object({ kind: v.literal('spot'), ...place }),
  v.object({ kind: v.literal('point'), ...place }),
)

export type CommentPin = Infer<typeof vCommentPin>

/**
 * `resolvedAt` comes last in the index so that a file's threads can be read by whether and when
 * they were resolved.
 */
export const commentsTables = {
  comments: defineTable({
    teamId: v.id('teams'),
    fileId: v.id('files'),
    authorId: v.id('members'),
    body: v.string(),
    createdAt: v.number(),
    /** On a reply. */
    threadId: v.optional(v.id('comments')),
    // On a thread's first comment.
    pin: v.optional(vCommentPin),
    resolvedAt: v.optional(v.number()),
    resolvedBy: v.optional(v.id('members')),
  })
    .index('by_file_thread_resolved', ['fileId', 'threadId', 'resolvedAt'])
    .index('by_thread', ['threadId']),
}
