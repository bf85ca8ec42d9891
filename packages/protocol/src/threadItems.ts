import { type Infer, v } from 'convex/values'
import { oneOf } from './shapes'

/** One piece of an agent thread's conversation. Sent again with the same `itemId`, it replaces the earlier one. */
export const vThreadItem = v.object({
  itemId: v.string(),
  order: v.number(),
  kind: oneOf('message', 'reasoning', 'tool', 'file_change', 'plan', 'request', 'checkpoint', 'notice'),
  turnRef: v.optional(v.string()),
  status: v.optional(v.string()),
  at: v.optional(v.number()),
  role: v.optional(oneOf('user', 'assistant')),
  messageRef: v.optional(v.string()),
  text: v.optional(v.string()),
  streaming: v.optional(v.boolean()),
  title: v.optional(v.string()),
  tool: v.optional(v.string()),
  input: v.optional(v.string()),
  output: v.optional(v.string()),
  exitCode: v.optional(v.number()),
  failed: v.optional(v.boolean()),
  additions: v.optional(v.number()),
  deletions: v.optional(v.number()),
  diff: v.optional(v.string()),
  steps: v.optional(v.array(v.object({ text: v.string(), status: v.string() }))),
  request: v.optional(oneOf('approval', 'question', 'secret', 'link')),
  outcome: v.optional(v.string()),
  turn: v.optional(v.number()),
  files: v.optional(v.array(v.object({ path: v.string(), additions: v.number(), deletions: v.number() }))),
  // No links: T3 Code's links to attachments are credentials.
  attachments: v.optional(v.array(v.object({ name: v.string(), kind: v.string(), size: v.optional(v.number()) }))),
  tone: v.optional(oneOf('info', 'error')),
  cut: v.optional(v.boolean()),
})
export type ThreadItem = Infer<typeof vThreadItem>

/**
 * These keep a stored item well below the room's 1 MiB a record. `turnDiff` counts bytes of UTF-8, `list` entries,
 * the others UTF-16 code units. Of `output` the end is kept, of all others the beginning.
 */
export const THREAD_ITEM_LIMITS = {
  text: 16_000,
  input: 2000,
  output: 4000,
  diff: 12_000,
  list: 50,
  turnDiff: 600_000,
} as const

/** Begins the `messageRef` of every message in a thread that came from the room. */
export const ZOZU_MESSAGE_PREFIX = 'varlo-room:'

/** Stands before its run's id in the id of a thread that was launched for a run. */
export const ZOZU_THREAD_PREFIX = 'varlo-room-'

/** As T3 Code shows them, oldest first. */
export function byOrder(a: Pick<ThreadItem, 'order' | 'itemId'>, b: Pick<ThreadItem, 'order' | 'itemId'>): number {
  return a.order - b.order || a.itemId.localeCompare(b.itemId)
}

/** Of one answer to a thread's question, and of one message into a thread. */
export const ANSWER_LENGTH_MAX = 4_000
export const THREAD_MESSAGE_LENGTH_MAX = 100_000
