import { wellFormed } from '@varlo/protocol'
import { cutWhole } from '@varlo/protocol/cutWhole'
import type { TerminalProcess } from './types'

const BATCH_BYTES = 16_384
// Each batch costs a round trip to the room, so one that has to wait anyway may as well be larger.
const QUEUED_BATCH_BYTES = 4 * BATCH_BYTES
const LONGEST_BATCH = 2 * QUEUED_BATCH_BYTES
const BATCH_MS = 30
// Each batch is a call, of which a hosted room has only so many.
const UNWATCHED_MS = 1100
// Someone waits for the answer to a key. It is just long enough for a redraw that comes in several pieces.
const ECHO_MS = 2
// The typed character and nothing else is whole, and goes at once. A redraw begins with a control character, as does what
// follows Enter.
const PLAIN_ECHO = /^\P{Cc}+$/u
// Key echo and the end of the program wait for whatever stands before them.
export const BACKLOG_BYTES_FAIR = 4 * QUEUED_BATCH_BYTES
// While the room is out of reach, programs work on all the same.
export const ROOM_SILENCE_MS = 2000
// The room keeps 2 to 4 MiB of a terminal. Of more, it would drop the start at once, and with it the note on what is missing.
export const KEPT_BYTES = 2 * 1024 * 1024
// Ends what a control sequence may have left open.
const DROPPED_NOTE = '\x18\x1b[m\r\n[The room was out of reach: earlier output is missing here.]\r\n'

type Batch = { seq: number; data: string }
type Room = { send(batch: Batch, isPressing: boolean): Promise<void>; answers(): number; isWatched(): boolean }

/**
 * Gathers one terminal's output into numbered batches, and holds the program back while too many wait. While the room
 * hasn't answered a batch, what follows it gathers: drawings that the room is too far away for become one. While it is
 * out of reach, all gathers, and the oldest makes way.
 */
export class TerminalOutput {
  private gathered = ''
  private gatheredBytes = 0
  private hasDropped = false
  private backlogBytes = 0
  private seq = 0
  private unanswered = 0
  private timer: NodeJS.Timeout | undefined
  private isDue = false
  private isEchoDue = false
  private isPressing = false
  private flushedAt = -Infinity
  private answersAtSilence: number | undefined
  /** A pause lasts until half of what waited is sent. */
  private pause: { untilBytes: number; watch: NodeJS.Timeout } | undefined
  private isClosed = false

  constructor(
    private readonly process: Pick<TerminalProcess, 'pause' | 'resume'>,
    private readonly room: Room,
  ) {}

  add(data: string): void {
    if (this.isClosed) return
    this.gathered += data
    this.gatheredBytes += Buffer.byteLength(data)
    const isEcho = this.isEchoDue
    this.isEchoDue = false
    this.isPressing ||= isEcho
    if (this.gatheredBytes >= (this.unanswered > 0 ? QUEUED_BATCH_BYTES : BATCH_BYTES)) this.flushUnlessAway()
    else if (isEcho && PLAIN_ECHO.test(data)) this.flushWhenAnswered()
    else if (!this.isDue) this.timer ??= setTimeout(() => this.flushWhenAnswered(), isEcho ? ECHO_MS : this.delayMs)
  }

  /** The next output answers a key. What is gathered goes now, so that its timer doesn't hold the answer up. */
  expectEcho(): void {
    this.flushWhenAnswered()
    this.isEchoDue = true
  }

  /** Sends what is gathered, takes no more, and lets the program run on. */
  close(): void {
    this.flush()
    this.isClosed = true
    this.resume()
  }

  /** Sends what is gathered, unless that would only queue behind the last batch: then with the answer to it. */
  flushWhenAnswered(): void {
    this.stopTimer()
    this.isDue = this.unanswered > 0
    if (!this.isDue) this.flush()
  }

  private flushUnlessAway(): void {
    if (!this.isRoomSilent || this.unanswered === 0) this.flush()
    // Not at every piece, since cutting copies all that is kept.
    else if (this.gatheredBytes > 2 * KEPT_BYTES) this.dropOldest()
  }

  private dropOldest(): void {
    const kept = Buffer.from(this.gathered).subarray(-KEPT_BYTES).toString()
    // From a whole line or control sequence on, if one is near.
    this.gathered = kept.slice(Math.max(kept.slice(0, BATCH_BYTES).search(/[\n\x1b]/), 0))
    this.gatheredBytes = Buffer.byteLength(this.gathered)
    this.hasDropped = true
  }

  private flush(): void {
    this.stopTimer()
    this.isDue = false
    if (this.gatheredBytes > KEPT_BYTES) this.dropOldest()
    const data = this.hasDropped ? DROPPED_NOTE + this.gathered : this.gathered
    this.gathered = ''
    this.gatheredBytes = 0
    this.hasDropped = false
    for (let rest = data; rest !== ''; ) {
      const batch = cutWhole(rest, LONGEST_BATCH) || rest
      rest = rest.slice(batch.length)
      this.send(batch)
    }
    this.isPressing = false
    this.pauseIfOver()
  }

  private send(data: string): void {
    const bytes = Buffer.byteLength(data)
    const onSent = () => this.onSent(bytes)
    this.room.send({ seq: ++this.seq, data: wellFormed(data) }, this.isPressing).then(onSent, onSent)
    this.unanswered++
    this.flushedAt = performance.now()
    this.backlogBytes += bytes
  }

  private get delayMs(): number {
    if (this.room.isWatched()) return BATCH_MS
    // After a silence the first piece goes soon all the same: it may ask for something.
    return Math.max(BATCH_MS, this.flushedAt + UNWATCHED_MS - performance.now())
  }

  private stopTimer(): void {
    clearTimeout(this.timer)
    this.timer = undefined
  }

  private onSent(bytes: number): void {
    this.unanswered--
    this.backlogBytes -= bytes
    if (this.gatheredBytes >= QUEUED_BATCH_BYTES) this.flushUnlessAway()
    else if (this.isDue && this.unanswered === 0) this.flush()
    if (this.pause && this.backlogBytes <= this.pause.untilBytes) this.resume()
  }

  private get isRoomSilent(): boolean {
    return this.room.answers() === this.answersAtSilence
  }

  private pauseIfOver(): void {
    if (this.pause || this.backlogBytes <= BACKLOG_BYTES_FAIR) return
    this.pause = { untilBytes: this.backlogBytes / 2, watch: this.watchForSilence() }
    this.process.pause()
  }

  /** Any answer counts, also to another terminal: waiting behind that one's output is no reason to queue more. */
  private watchForSilence(): NodeJS.Timeout {
    let answers = this.room.answers()
    return setInterval(() => {
      if (answers === this.room.answers()) this.answersAtSilence = answers
      answers = this.room.answers()
      if (this.isRoomSilent) this.resume()
    }, ROOM_SILENCE_MS).unref()
  }

  private resume(): void {
    if (!this.pause) return
    clearInterval(this.pause.watch)
    this.pause = undefined
    this.process.resume()
  }
}
