import { isMomentary, isRecord, isTyped } from '@varlo/protocol'
import { waitAtMost } from '@varlo/protocol/waitAtMost'

// As long as the room waits before it offers an answer again.
const LATE_AFTER_MS = 15_000
// Between two heartbeats the clocks drift apart a little.
const CLOCK_PLAY_MS = 100
// Stops and starts may wait behind what seems late.
const TIME_WAIT_MS = 5000

export type InboxRow = {
  seq: number
  message: unknown
  /** By the room's clock. An older room doesn't tell. */
  writtenAt: unknown
}

/**
 * Finds what people typed, answered or broke off while this computer slept or its line was dead. Hours later, it would
 * still run a command that was denied since.
 */
export class Lateness {
  private roomIsAheadByMs: number | undefined
  /** By the room's clock. Half of what was typed is another command, so all that was typed before goes with it. */
  private typedInVainUntil = 0
  private arrivals = 0
  /** The last update that had arrived when the time was asked for. */
  private askedFor = 0

  /** `askTime` settles once `learnTime` has got the answer, if there is one. */
  constructor(private readonly askTime: () => Promise<void>) {}

  /** Counted from the question: a computer that slept before it read the answer would take the room's time for now. */
  learnTime(answer: unknown, askedAt: number): void {
    if (isRecord(answer) && typeof answer.now === 'number') this.roomIsAheadByMs = answer.now - askedAt
  }

  /** To be called as an update arrives: however long its messages then wait here makes none of them late. */
  judgeArrival(): (row: InboxRow) => Promise<boolean> {
    const arrival = ++this.arrivals
    const arrivedAt = Date.now()
    const arrivedInRoom = () => arrivedAt + (this.roomIsAheadByMs ?? 0)

    return async ({ message, writtenAt }) => {
      if (!isMomentary(message) || typeof writtenAt !== 'number') return false
      const ageMs = () => arrivedInRoom() - writtenAt
      const isLate = () => ageMs() > LATE_AFTER_MS
      // A clock may have been set since, and that of a virtual machine stands still while it is paused.
      const isInDoubt = this.roomIsAheadByMs === undefined || isLate() || ageMs() < -CLOCK_PLAY_MS
      // One question for all that have arrived: each key typed while this computer was halted is an update of its own.
      if (isInDoubt && this.askedFor < arrival) {
        this.askedFor = this.arrivals
        await waitAtMost(this.askTime(), TIME_WAIT_MS)
      }
      if (!isTyped(message)) return isLate()
      // Not once more for the rest of a long backlog: that comes on later pages, beside what is typed now.
      if (isLate() && writtenAt > this.typedInVainUntil) this.typedInVainUntil = arrivedInRoom()
      // One that lies ahead is from a clock that was wrong, and would cost every key until then.
      if (!isLate() && this.typedInVainUntil > arrivedInRoom() + LATE_AFTER_MS) this.typedInVainUntil = 0
      return writtenAt <= this.typedInVainUntil
    }
  }
}
