import type { Run } from '../run'
import { type BoardAnswer, segment } from '../sides/board'
import type { MessageRecord } from '../state/memory'
import type { SelfWrites } from '../state/selfWrites'

interface Change {
  endpoint: 'edit' | 'reactions'
  body: object
  /** Where its echo is awaited, and under which key. */
  writes: SelfWrites
  key: string
  onDone(): void
  /** The board will never have it. Any other failure is tried again. */
  onRefused(answer: BoardAnswer): void
}

/** Changes a board message. The change is on disk before it is sent, so that even the next run knows its echo. */
export function changeOnBoard(run: Run, record: MessageRecord, change: Change): Promise<void> {
  const id = record.boardMessageId
  return run.inFlightZozuToBoard.hold(async () => {
    if (record.deleted || run.goneBoardIds.has(id)) return
    const takeBack = change.writes.announce(change.key)
    try {
      await run.stateWriter.flush()
      run.signal.throwIfAborted()
    } catch (error) {
      takeBack()
      throw error
    }
    const answer = await run.board.post(`/messages/${segment(id)}/${change.endpoint}`, change.body)
    if (answer.isOk) {
      change.writes.confirm(change.key)
      return change.onDone()
    }
    if (!answer.isUncertain) takeBack()
    run.save()
    // The record stays alive for the event of that deletion, which has yet to reach the room.
    if (answer.saysMessageIsGone) return void run.goneBoardIds.add(id)
    if (!answer.isPermanent) throw answer.failure(`POST /messages/${id}/${change.endpoint}`)
    change.onRefused(answer)
  })
}
