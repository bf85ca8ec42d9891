import type { BoardSyncState, SavedRecord, Scope, TaskSyncState } from './format'
import { SelfWrites } from './selfWrites'

type ReactionLists = 'boardToZozuReactions' | 'zozuToBoardReactions' | 'userOwnedZozuReactions' | 'boardActorsByEmoji'

/** One mirrored pair of messages. Reactions go by the board's names for them. */
export interface MessageRecord extends Omit<SavedRecord, ReactionLists> {
  /** Shown in the room by the bridge for people on the board. */
  boardToZozuReactions: Set<string>
  /** Shown on the board by the bridge for people in the room. */
  zozuToBoardReactions: Set<string>
  /** Chosen by whoever else uses the bridge's member. */
  userOwnedZozuReactions: Set<string>
  boardActorsByEmoji: Map<string, Set<string>>
}

type NewRecord = Omit<SavedRecord, ReactionLists | 'hasEditedInZozu' | 'deleted'> & Partial<SavedRecord>

/** All of a run that survives a restart. */
export type Memory = ReturnType<typeof memoryOf>

export function memoryOf(saved?: BoardSyncState) {
  const memory = {
    boardCursor: saved?.boardCursor ?? '0',
    /** Falls behind `boardCursor` in runs without tasks, so that a later run can replay what they passed. */
    taskBoardCursor: saved?.tasks && (saved.tasks.taskBoardCursor ?? saved.boardCursor),
    bridgeBoardActor: saved?.bridgeBoardActor,
    knownExternalBoardActors: new Set(saved?.knownExternalBoardActors),
    zozuBaselineAt: saved?.zozuBaselineAt,
    /** Of threads whose first message isn't mirrored, only later replies are. An older file doesn't say, but how far it got. */
    zozuRepliesAfter: saved?.zozuRepliesAfter ?? saved?.zozuHighWaterAt,
    zozuHighWaterAt: saved?.zozuHighWaterAt,
    zozuHighWaterId: saved?.zozuHighWaterId,
    baselineVarloIds: new Set(saved?.baselineVarloIds),
    evictedVarloIds: new Set(saved?.evictedVarloIds),
    seenBoardIds: new Set(saved?.seenBoardIds),
    seenVarloIds: new Set(saved?.seenVarloIds),
    selfEdits: new SelfWrites(saved?.pendingBoardSelfEdits, saved?.ambiguousSelfEdits),
    selfReactions: new SelfWrites(saved?.pendingBoardSelfReactions, saved?.ambiguousSelfReactions),
    pendingZozuCreates: new Map(saved?.pendingZozuCreates.map((create) => [create.varloMessageId, create])),
    /** They never showed on the board, and were posted again. Such a request may still get through, as `lateBoardId`. */
    abandonedZozuCreates: saved?.abandonedZozuCreates ?? [],
    pendingBoardCreates: new Map(saved?.pendingBoardCreates.map((create) => [create.boardMessageId, create])),
    byBoardId: new Map<string, MessageRecord>(),
    byVarloId: new Map<string, MessageRecord>(),
    repliesByRoot: new Map<string, MessageRecord[]>(),
  }
  for (const record of saved?.records ?? []) registerRecord(memory, record)
  return memory
}

interface Records {
  seenBoardIds: Set<string>
  seenVarloIds: Set<string>
  byBoardId: Map<string, MessageRecord>
  byVarloId: Map<string, MessageRecord>
  repliesByRoot: Map<string, MessageRecord[]>
}

export function registerRecord(memory: Records, fields: NewRecord): MessageRecord {
  const { boardMessageId, varloMessageId, varloParentId } = fields
  // Every key is named, in the order in which the file has them.
  const record: MessageRecord = {
    boardMessageId,
    varloMessageId,
    varloParentId,
    postedAt: fields.postedAt,
    hasEditedInZozu: fields.hasEditedInZozu ?? false,
    lastObservedZozuEditedAt: fields.lastObservedZozuEditedAt,
    origin: fields.origin,
    author: fields.author,
    lastZozuBody: fields.lastZozuBody,
    lastBoardText: fields.lastBoardText,
    deleted: fields.deleted ?? false,
    hardDeleted: fields.hardDeleted,
    boardToZozuReactions: new Set(fields.boardToZozuReactions),
    zozuToBoardReactions: new Set(fields.zozuToBoardReactions),
    userOwnedZozuReactions: new Set(fields.userOwnedZozuReactions),
    boardActorsByEmoji: new Map(fields.boardActorsByEmoji?.map(([name, actors]) => [name, new Set(actors)])),
  }
  memory.seenBoardIds.add(boardMessageId)
  memory.seenVarloIds.add(varloMessageId)
  memory.byBoardId.set(boardMessageId, record)
  memory.byVarloId.set(varloMessageId, record)
  if (varloParentId)
    memory.repliesByRoot.set(varloParentId, [...(memory.repliesByRoot.get(varloParentId) ?? []), record])
  return record
}

export function serializeState(memory: Memory, scope: Scope, tasks: TaskSyncState | undefined): BoardSyncState {
  return {
    version: 1,
    boardBase: scope.boardBase,
    boardChannel: scope.boardChannel,
    varloChannelId: scope.varloChannelId,
    boardCursor: memory.boardCursor,
    bridgeBoardActor: memory.bridgeBoardActor,
    knownExternalBoardActors: [...memory.knownExternalBoardActors],
    zozuBaselineAt: memory.zozuBaselineAt,
    zozuRepliesAfter: memory.zozuRepliesAfter,
    zozuHighWaterAt: memory.zozuHighWaterAt,
    zozuHighWaterId: memory.zozuHighWaterId,
    baselineVarloIds: [...memory.baselineVarloIds],
    evictedVarloIds: [...memory.evictedVarloIds],
    seenBoardIds: [...memory.seenBoardIds],
    seenVarloIds: [...memory.seenVarloIds],
    pendingBoardSelfEdits: [...memory.selfEdits.counts],
    ambiguousSelfEdits: [...memory.selfEdits.ambiguous],
    pendingBoardSelfReactions: [...memory.selfReactions.counts],
    ambiguousSelfReactions: [...memory.selfReactions.ambiguous],
    pendingZozuCreates: [...memory.pendingZozuCreates.values()],
    abandonedZozuCreates: memory.abandonedZozuCreates,
    pendingBoardCreates: [...memory.pendingBoardCreates.values()],
    records: Array.from(memory.byVarloId.values(), serializeRecord),
    tasks: tasks && { ...tasks, taskBoardCursor: memory.taskBoardCursor },
    updatedAt: new Date().toISOString(),
  }
}

function serializeRecord(record: MessageRecord): SavedRecord {
  const { boardActorsByEmoji: actors } = record
  return {
    ...record,
    boardToZozuReactions: listOf(record.boardToZozuReactions),
    zozuToBoardReactions: listOf(record.zozuToBoardReactions),
    userOwnedZozuReactions: listOf(record.userOwnedZozuReactions),
    boardActorsByEmoji: actors.size > 0 ? Array.from(actors, ([name, holders]) => [name, [...holders]]) : [],
  }
}

/** Most are empty, and every save goes through thousands. */
function listOf(names: Set<string>): string[] {
  return names.size > 0 ? [...names] : []
}
