import type { Run } from '../run'
import { actorOfChange, type BoardEvent, changedMessageId, editedText, mayBeSameActor } from '../sides/boardRecords'
import { hasAnyCode } from '../sides/room'
import type { MessageRecord } from '../state/memory'
import { formatBoardToZozuBody, formatZozuToBoardText } from './bodies'
import { confirmChannelAccess } from './channelAccess'
import { about, markRecordDeleted, noteEditedAt } from './records'

/** The mirrored message that an event changes, once the bridge's own writes on the board are in its books. */
export async function livingRecordFor(run: Run, event: BoardEvent): Promise<MessageRecord | undefined> {
  await run.inFlightZozuToBoard.wait()
  const record = run.memory.byBoardId.get(changedMessageId(event))
  return record?.deleted ? undefined : record
}

export async function mirrorBoardEdit(run: Run, event: BoardEvent): Promise<void> {
  const { selfEdits, bridgeBoardActor } = run.memory
  const record = await livingRecordFor(run, event)
  const text = editedText(event)
  if (!record || text === undefined) return
  const key = `${record.boardMessageId}|${text}`
  const isOwn = selfEdits.expects(key) && mayBeSameActor(bridgeBoardActor, actorOfChange(event))
  if (isOwn && selfEdits.consume(key)) return noteOwnEdit(run, record, text)
  if (text === record.lastBoardText || (isOwn && selfEdits.expectsAnyFor(record.boardMessageId))) return
  // An own edit gets here when one on the board crossed it: that went into the room, but on the board the own came last.
  const body = isOwn ? ownBody(record, text) : formatBoardToZozuBody(run.options, record.author, text)
  await run.inFlightBoardToZozu.hold(() => editInRoom(run, record, text, body))
}

export async function mirrorBoardDeletion(run: Run, event: BoardEvent): Promise<void> {
  const record = await livingRecordFor(run, event)
  if (!record) return
  const messageId = record.varloMessageId
  await run.inFlightBoardToZozu.hold(async () => {
    const isDone = await changeInRoom(run, 'messages.delete', { messageId })
    const isGone = !isDone && run.goneVarloIds.has(messageId) && !(await run.room.message(messageId))
    markRecordDeleted(run, record, isGone)
    if (isDone) run.emitSync({ direction: 'board_to_zozu', action: 'deleted', ...about(record) })
  })
}

/**
 * Answers false when the room refuses the change for good. The record of a message that is gone stays alive:
 * the watches bring its deletion, which has yet to reach the board.
 */
export async function changeInRoom(
  run: Run,
  fn: string,
  args: { messageId: string; body?: string; emoji?: string },
): Promise<boolean> {
  try {
    await run.room.call(fn, args)
    return true
  } catch (error) {
    if (hasAnyCode(error, 'forbidden', 'invalid')) return false
    if (!hasAnyCode(error, 'not_found')) throw error
    await confirmChannelAccess(run)
    run.goneVarloIds.add(args.messageId)
    return false
  }
}

function noteOwnEdit(run: Run, record: MessageRecord, text: string): void {
  record.lastBoardText = text
  record.lastZozuBody = ownBody(record, text)
  run.following?.lookAgain(record)
}

/** The room's text in what the bridge wrote on the board. */
function ownBody({ author }: MessageRecord, text: string): string {
  return text.slice(formatZozuToBoardText(author, '').length)
}

async function editInRoom(run: Run, record: MessageRecord, text: string, body: string): Promise<void> {
  const messageId = record.varloMessageId
  // A post that the file still has as pending is found again by its first body.
  await run.stateWriter.flush()
  const isDone = await changeInRoom(run, 'messages.edit', { messageId, body })
  record.lastBoardText = text
  if (!isDone) return
  record.hasEditedInZozu = true
  record.lastZozuBody = body
  noteEditedAt(record, (await run.room.message(messageId).catch(() => null))?.editedAt)
  run.emitSync({ direction: 'board_to_zozu', action: 'edited', ...about(record), text })
}
