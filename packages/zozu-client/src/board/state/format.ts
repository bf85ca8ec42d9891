/*
 * Defines the bridge's saved state as zod schemas, in parts: the pair that a file belongs to,
 * marks of progress, mirrored records, creates under way and task sync. Loading parses these parts
 * one by one, and `BoardSyncState` joins their types into what is loaded and saved. How strict a
 * field is decides whether damage to it is mended on reading or makes the whole file an error.
 */
import { z } from 'zod'

// A field with `catch` can be lost without harm. Without any of the others the bridge would mirror something twice.
const name = z.string().min(1)
const texts = z.array(z.string())
const maybeText = z.string().optional().catch(undefined)
const maybeName = name.optional().catch(undefined)
const maybeTime = z.number().optional().catch(undefined)
/**
 * A function, so that each mended field gets an array of its own rather than sharing one.
 */
const maybeTexts = texts.catch(() => [])
/**
 * Pairs of a key and how often it is still expected, at least 1. Further elements of a pair are
 * let through, but a count of 0 fails the list.
 */
const counters = z.array(z.tuple([z.string(), z.int().min(1)], z.unknown()))

export const METADATA = z.object({ boardBase: name, boardChannel: name, varloChannelId: name, boardCursor: name })

/**
 * Every field has a `catch`, so parsing any object succeeds. The loader relies on this and calls
 * `parse` without handling a failure.
 */
export const MARKS = z.object({
  bridgeBoardActor: maybeName,
  knownExternalBoardActors: maybeTexts,
  zozuBaselineAt: maybeTime,
  zozuRepliesAfter: maybeTime,
  zozuHighWaterAt: maybeTime,
  zozuHighWaterId: maybeName,
  baselineVarloIds: maybeTexts,
  evictedVarloIds: maybeTexts,
  seenBoardIds: maybeTexts,
  seenVarloIds: maybeTexts,
  ambiguousSelfEdits: maybeTexts,
  ambiguousSelfReactions: maybeTexts,
  updatedAt: z.string().catch(() => new Date().toISOString()),
})

const actorsOfEmoji = z.tuple([z.string(), texts])

/**
 * The ids, `origin`, texts and `deleted` are strict, and one bad value among them refuses the
 * file. Reactions are mended instead: a malformed pair in `boardActorsByEmoji` becomes null and is
 * filtered out while its neighbours stay, and something that isn't a list becomes an empty one.
 */
export const RECORD = z.object({
  boardMessageId: name,
  varloMessageId: name,
  varloParentId: maybeText,
  postedAt: maybeTime,
  hasEditedInZozu: z.boolean().catch(false),
  lastObservedZozuEditedAt: maybeTime,
  origin: z.enum(['board', 'zozu']),
  author: z.string(),
  lastZozuBody: z.string(),
  lastBoardText: z.string(),
  deleted: z.boolean(),
  hardDeleted: z.literal(true).optional().catch(undefined),
  boardToZozuReactions: maybeTexts,
  zozuToBoardReactions: maybeTexts,
  userOwnedZozuReactions: maybeTexts,
  boardActorsByEmoji: z
    .array(actorsOfEmoji.nullable().catch(null))
    .transform((pairs) => pairs.filter((pair) => pair !== null))
    .catch(() => []),
})

const pendingZozuCreate = z.object({
  varloMessageId: name,
  varloParentId: maybeText,
  boardParentId: maybeText,
  author: z.string(),
  zozuBody: z.string(),
  boardText: z.string(),
  postedAt: maybeTime,
  editedAt: maybeTime,
})

const abandonedZozuCreate = pendingZozuCreate.extend({ lateBoardId: maybeName })

/**
 * `attachments` may be absent but has no `catch`: a malformed list is an error, not a message
 * without its files.
 */
const pendingBoardCreate = z.object({
  boardMessageId: name,
  boardParentId: maybeText,
  varloParentId: maybeText,
  author: z.string(),
  boardText: z.string(),
  zozuBody: z.string(),
  attachments: z.array(z.object({ uploadId: name, storageId: name, name })).optional(),
  cursor: maybeName,
})

/**
 * `default` stands in only for an absent list. One that is there but malformed still fails, since
 * dropping it would forget writes that were under way.
 */
export const PENDING = z.object({
  pendingBoardSelfEdits: counters.default([]),
  pendingBoardSelfReactions: counters.default([]),
  pendingZozuCreates: z.array(pendingZozuCreate).default([]),
  abandonedZozuCreates: z.array(abandonedZozuCreate).default([]),
  pendingBoardCreates: z.array(pendingBoardCreate).default([]),
})

/**
 * The whole part may be absent, but once there its id lists and `mappings` are required.
 * `taskBoardCursor` may be missing, in which case `memoryOf` starts from the file's `boardCursor`.
 */
export const TASKS = z.object({
  projectId: name.optional(),
  claimKey: z
    .string()
    .regex(/^[\w-]{43}$/)
    .optional(),
  pendingSelfTaskEdits: counters.optional(),
  historicalVarloTaskIds: texts,
  permanentlyFailedVarloTaskIds: texts,
  completedBoardTaskIds: texts,
  seenBoardTaskIds: texts,
  seenVarloTaskIds: texts,
  mappings: z.array(
    z.object({
      boardTaskId: name,
      varloTaskId: name,
      title: z.string(),
      column: z.string(),
      closed: z.boolean(),
      needsKey: z.string(),
      textKey: z.string().optional(),
      /** What the bridge has written into the room last, or was about to: no change by anybody there. */
      inboundText: z.string().optional(),
      needsReconcile: z.boolean().optional(),
    }),
  ),
  taskBoardCursor: name.optional(),
})

export type Counters = z.infer<typeof counters>
export type SavedRecord = z.infer<typeof RECORD>
/** A room message that is about to be posted on the board. */
export type PendingZozuCreate = z.infer<typeof pendingZozuCreate>
/** A board message that is about to be posted in the room. */
export type PendingBoardCreate = z.infer<typeof pendingBoardCreate>
export type TaskSyncState = z.infer<typeof TASKS>

export interface BoardSyncState extends z.infer<typeof METADATA>, z.infer<typeof MARKS>, z.infer<typeof PENDING> {
  version: 1
  records: SavedRecord[]
  tasks?: TaskSyncState
}

/**
 * Names what a run bridges. Parsed `METADATA` fits this type too, which lets the loader compare a
 * file's pair with the wanted one key by key.
 */
export interface Scope {
  boardBase: string
  boardChannel: string
  varloChannelId: string
  syncTasks?: boolean
  projectId?: string
}
