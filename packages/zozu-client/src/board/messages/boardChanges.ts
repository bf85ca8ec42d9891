import type { Run } from '../run'
import { isForWantOfScope } from '../scopes'
import { actorOfChange, type BoardEvent, changedMessageId, editedText, mayBeSameActor } from '../sides/boardRecords'
import { hasAnyCode } from '../sides/room'
import type { MessageRecord } from '../state/memory'
import { formatBoardToZozuBody, formatZozuToBoardText, quiet } from './bodies'
import { confirmChannelAccess } from './channelAccess'
import { about, markRecordDeleted, noteEditedAt } from './records'

/** The mirrored message that an event changes, once the bridge's own writes on the board are in its books. */
export async function livingRecordFor(run: Run, event: BoardEvent): Promise<MessageRecord | undefined> {
  await run.inFlightZozuToBoard.wait()
  const record = run.memory.byBoardId.get(changedMessageId(event))
  return record?.deleted ? undefined : record
}

export async function mirrorBoardEdit(run: Run, event: BoardEvent): Promise<void> {
  const record = await livingRecordFor(run, event)
  const text = editedText(event)
  if (!record || text === undefined || isOwnEdit(run, record, event, text) || text === record.lastBoardText) return
  if (isSomebodyElses(run, record, event)) {
    record.lastBoardText = text
    return run.save()
  }
  const body =
    record.origin === 'board' ? formatBoardToZozuBody(run.options, record.author, text) : quiet(ownBody(record, text))
  if (record.origin === 'zozu' && (await hasChangedInRoom(run, record, body))) {
    record.lastBoardText = text
    run.following?.lookAgain(record)
    return run.save()
  }
  await run.inFlightBoardToZozu.hold(() => editInRoom(run, record, text, body))
}

export async function mirrorBoardDeletion(run: Run, event: BoardEvent): Promise<void> {
  const record = await livingRecordFor(run, event)
  if (!record) return
  if (isSomebodyElses(run, record, event)) {
    run.goneBoardIds.add(record.boardMessageId)
    return markRecordDeleted(run, record, false)
  }
  const messageId = record.varloMessageId
  await run.inFlightBoardToZozu.hold(async () => {
    const isDone = await changeInRoom(run, 'messages.delete', { messageId })
    const isGone = !isDone && run.goneVarloIds.has(messageId) && !(await run.room.message(messageId))
    markRecordDeleted(run, record, isGone)
    if (isDone) run.emitSync({ direction: 'board_to_zozu', action: 'deleted', ...about(record) })
  })
}

/** What began in the room is changed from the board by the bridge's own user alone, whatever its moderators may do. */
function isSomebodyElses({ memory }: Run, record: MessageRecord, event: BoardEvent): boolean {
  const actor = actorOfChange(event)
  return record.origin === 'zozu' && (!actor || actor !== memory.bridgeBoardActor)
}

/** The board doesn't say when an edit was made, and this text goes there next. */
async function hasChangedInRoom({ room }: Run, record: MessageRecord, newBody: string): Promise<boolean> {
  const view = await room.message(record.varloMessageId)
  return view !== null && view.deletedAt === undefined && ![record.lastZozuBody, newBody].includes(view.body)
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
    if (await isForWantOfScope(run, error)) throw error
    if (hasAnyCode(error, 'forbidden', 'invalid')) return false
    if (!hasAnyCode(error, 'not_found')) throw error
    await confirmChannelAccess(run)
    run.goneVarloIds.add(args.messageId)
    return false
  }
}

/** The echo of an edit that the bridge made, or somebody's that such an edit has replaced since. */
function isOwnEdit(run: Run, record: MessageRecord, event: BoardEvent, text: string): boolean {
  const { selfEdits, bridgeBoardActor } = run.memory
  const key = `${record.boardMessageId}|${text}`
  const isEcho = selfEdits.expects(key) && mayBeSameActor(bridgeBoardActor, actorOfChange(event))
  const isNews = isEcho && selfEdits.consume(key)
  const isReplaced = selfEdits.awaitsAnyFor(record.boardMessageId)
  if (!isEcho) return isReplaced
  if (isNews || !isReplaced) record.lastBoardText = text
  if (isNews) {
    // Other than the room's text, for the next look at that to compare the two.
    record.lastZozuBody = ownBody(record, text)
    run.following?.lookAgain(record)
  }
  return true
}

/** The room's text in what the bridge wrote on the board, but for the names of mentions. */
function ownBody({ author }: MessageRecord, text: string): string {
  const start = formatZozuToBoardText(author, '')
  return text.startsWith(start) ? text.slice(start.length) : text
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
