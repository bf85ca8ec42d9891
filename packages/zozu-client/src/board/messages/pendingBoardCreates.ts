import { cacheBounded } from '../keys'
import { MAX_PREPARED_UPLOADS, type Run } from '../run'
import { hasAnyCode, type MessageView } from '../sides/room'
import type { PendingBoardCreate } from '../state/format'
import { type MessageRecord, registerRecord } from '../state/memory'
import { messagesSinceHighWater } from './highWater'

/** Looks in the room for the posts whose answer was never recorded. The room forgets its keys after a day. */
export async function reconcilePendingBoardCreates(run: Run): Promise<void> {
  const { memory } = run
  if (memory.pendingBoardCreates.size === 0) return
  const threads = new Set(Array.from(memory.pendingBoardCreates.values(), (create) => create.varloParentId))
  for (const rootId of threads) {
    for (const view of await candidatesIn(run, rootId)) tryAdoptPendingBoardCreate(run, view)
  }
  for (const { boardMessageId, attachments = [], boardText, zozuBody } of memory.pendingBoardCreates.values()) {
    if (memory.seenBoardIds.has(boardMessageId)) {
      memory.pendingBoardCreates.delete(boardMessageId)
      continue
    }
    // The room may still be about to take it. So it is posted again word for word, though it was edited since: for a
    // post that it has already, the room answers with that one, and the edit follows as its own event.
    cacheBounded(run.preparedBoardUploads, boardMessageId, { attachments, boardText, zozuBody }, MAX_PREPARED_UPLOADS)
    run.reconciledUnmatchedPendingBoardIds.add(boardMessageId)
  }
  await run.stateWriter.flush()
}

/** Takes a room message that is such a post as its board message's copy. */
export function tryAdoptPendingBoardCreate(run: Run, view: MessageView): void {
  const { pendingBoardCreates, byVarloId, baselineVarloIds, evictedVarloIds, seenBoardIds } = run.memory
  if (view.deletedAt !== undefined) return
  if ([byVarloId, baselineVarloIds, evictedVarloIds].some((known) => known.has(view.messageId))) return
  const create = [...pendingBoardCreates.values()].find(
    ({ boardMessageId, zozuBody, varloParentId }) =>
      zozuBody === view.body && varloParentId === view.replyTo && !seenBoardIds.has(boardMessageId),
  )
  if (create) recordBoardCreate(run, create, view)
}

export function recordBoardCreate(
  run: Run,
  { boardMessageId, varloParentId, author, zozuBody, boardText }: PendingBoardCreate,
  { messageId, postedAt, editedAt }: Pick<MessageView, 'messageId' | 'postedAt' | 'editedAt'>,
): MessageRecord {
  const record = registerRecord(run.memory, {
    boardMessageId,
    varloMessageId: messageId,
    varloParentId,
    postedAt,
    lastObservedZozuEditedAt: editedAt,
    origin: 'board',
    author,
    lastZozuBody: zozuBody,
    lastBoardText: boardText,
  })
  dropBoardCreate(run, boardMessageId)
  if (!varloParentId) run.following?.watchRepliesFor(messageId)
  return record
}

export function dropBoardCreate(run: Run, boardMessageId: string): void {
  run.memory.pendingBoardCreates.delete(boardMessageId)
  run.reconciledUnmatchedPendingBoardIds.delete(boardMessageId)
  run.preparedBoardUploads.delete(boardMessageId)
  run.save()
}

async function candidatesIn(run: Run, rootId: string | undefined): Promise<MessageView[]> {
  if (!rootId) return messagesSinceHighWater(run)
  try {
    return await run.room.messages('messages.replies', { messageId: rootId })
  } catch (error) {
    if (hasAnyCode(error, 'not_found')) return []
    throw error
  }
}
