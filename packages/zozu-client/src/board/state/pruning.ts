import type { BoardSyncState, SavedRecord } from './format'

const MAX_RECORDS = 5000
const MAX_SEEN_IDS = 5000

/** The bounded copy that is written. The run's memory stays whole. */
export function pruneBoardSyncState(
  state: BoardSyncState,
  { maxRecords = MAX_RECORDS, maxSeenIds = MAX_SEEN_IDS } = {},
): BoardSyncState {
  const records = state.records.length > maxRecords ? recordsToKeep(state.records, maxRecords) : state.records
  const kept = new Set(records)
  const evicted = state.records.filter((record) => !kept.has(record)).map((record) => record.varloMessageId)
  const pinnedBoardIds = [
    ...records.map((record) => record.boardMessageId),
    ...(state.tasks?.mappings ?? []).map((mapping) => mapping.boardTaskId),
  ]
  const pinnedVarloIds = records.map((record) => record.varloMessageId)
  const limit = Math.max(maxSeenIds, maxRecords)
  return {
    ...state,
    evictedVarloIds: [...new Set([...state.evictedVarloIds, ...evicted])],
    seenBoardIds: idsToKeep(state.seenBoardIds, pinnedBoardIds, limit),
    seenVarloIds: idsToKeep(state.seenVarloIds, pinnedVarloIds, limit),
    records,
  }
}

/** Living roots come first, then living replies, then what was deleted; of each the newest. */
function recordsToKeep(records: SavedRecord[], limit: number): SavedRecord[] {
  const active = records.filter((record) => !record.deleted)
  const deleted = records.filter((record) => record.deleted)
  // A reply is watched through its root, so the placeholder of a deleted root stays with it.
  const tombstones = new Map(
    deleted.filter((record) => isRoot(record) && !record.hardDeleted).map((record) => [record.varloMessageId, record]),
  )
  const roots = new Set(last(active.filter(isRoot), limit))
  const replies: SavedRecord[] = []
  for (const reply of active.filter(isReply).reverse()) {
    const tombstone = tombstones.get(reply.varloParentId ?? '')
    const places = tombstone && !roots.has(tombstone) ? 2 : 1
    if (roots.size + replies.length + places > limit) continue
    if (tombstone) roots.add(tombstone)
    replies.push(reply)
  }
  const room = limit - roots.size - replies.length
  const others = deleted.filter((record) => !roots.has(record))
  const deletedRoots = last(others.filter(isRoot), room)
  const deletedReplies = last(others.filter(isReply), room - deletedRoots.length)
  return [...deletedRoots, ...deletedReplies, ...roots, ...replies.reverse()]
}

/** A run has seen every id that is pinned, and each once. */
function idsToKeep(seen: string[], pinnedIds: string[], limit: number): string[] {
  if (seen.length <= limit) return seen
  if (pinnedIds.length >= limit) return last(pinnedIds, limit)
  const pinned = new Set(pinnedIds)
  return last([...seen.filter((id) => !pinned.has(id)), ...pinned], limit)
}

function isRoot(record: SavedRecord): boolean {
  return !record.varloParentId
}

function isReply(record: SavedRecord): boolean {
  return !isRoot(record)
}

function last<T>(list: T[], count: number): T[] {
  return list.slice(Math.max(0, list.length - count))
}
