import type { Run } from '../run'
import { segment } from '../sides/board'
import type { MessageView } from '../sides/room'
import type { MessageRecord } from '../state/memory'
import { changeOnBoard } from './announcedWrites'
import { formatZozuToBoardText } from './bodies'
import { noteProcessedTopLevelZozuMessage } from './highWater'
import { bodyWithNames } from './mentionNames'
import { about, markRecordDeleted, noteEditedAt } from './records'
import { syncZozuReactionsToBoard } from './zozuReactions'

/** Carries the deletion, the edit and the reactions that a view of a mirrored message shows. */
export async function reconcileExistingZozuMessage(run: Run, view: MessageView): Promise<void> {
  await run.inFlightBoardToZozu.wait()
  const record = run.memory.byVarloId.get(view.messageId)
  if (!record || record.deleted) return
  record.postedAt ??= view.postedAt
  if (view.deletedAt !== undefined) return deleteBoardMessageForRecord(run, record, false)
  if (isStale(record, view)) return
  // What began on the board is its author's: an edit of the room's copy stays in the room.
  if (view.body === record.lastZozuBody || record.origin === 'board') noteEditedAt(record, view.editedAt)
  else await editOnBoard(run, record, view)
  await syncZozuReactionsToBoard(run, record, view)
  noteProcessedTopLevelZozuMessage(run, view)
}

export async function deleteBoardMessageForRecord(run: Run, record: MessageRecord, hardDeleted: boolean) {
  // The deletion that was seen may be the bridge's own, with its record about to be marked.
  await run.inFlightBoardToZozu.wait()
  if (record.deleted) return
  if (record.origin === 'board') return markRecordDeleted(run, record, hardDeleted)
  await run.inFlightZozuToBoard.hold(async () => {
    const answer = await run.board.post(`/messages/${segment(record.boardMessageId)}/delete`, {})
    if (!answer.isOk && answer.status !== 403 && !answer.saysMessageIsGone) {
      const failure = answer.failure(`POST /messages/${record.boardMessageId}/delete`)
      if (!answer.isPermanent) throw failure
      run.report(failure)
    }
    markRecordDeleted(run, record, hardDeleted)
    if (answer.isOk) run.emitSync({ direction: 'zozu_to_board', action: 'deleted', ...about(record) })
  })
}

function isStale(record: MessageRecord, { editedAt }: MessageView): boolean {
  if (editedAt === undefined) return record.hasEditedInZozu || record.lastObservedZozuEditedAt !== undefined
  return editedAt < (record.lastObservedZozuEditedAt ?? 0)
}

async function editOnBoard(run: Run, record: MessageRecord, view: MessageView): Promise<void> {
  const text = formatZozuToBoardText(record.author, await bodyWithNames(run.room, view))
  const takeAsMirrored = () => {
    record.lastZozuBody = view.body
    noteEditedAt(record, view.editedAt)
  }
  if (text === record.lastBoardText) return takeAsMirrored()
  return changeOnBoard(run, record, {
    endpoint: 'edit',
    body: { text },
    writes: run.memory.selfEdits,
    key: `${record.boardMessageId}|${text}`,
    onDone() {
      takeAsMirrored()
      record.lastBoardText = text
      run.emitSync({ direction: 'zozu_to_board', action: 'edited', ...about(record), text: view.body })
    },
    onRefused(answer) {
      takeAsMirrored()
      // That only its author may change a message is no news.
      if (answer.status !== 403) run.report(answer.failure(`POST /messages/${record.boardMessageId}/edit`))
    },
  })
}
