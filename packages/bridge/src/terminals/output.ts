import { wellFormed } from '@varlo/protocol'
import type { TerminalProcess } from './types'

const BATCH_BYTES = 16_384
// Each batch costs a round trip to the room, so one that has to queue behind others anyway may as well be larger.
const QUEUED_BATCH_BYTES = 4 * BATCH_BYTES
const BATCH_MS = 30
// Someone waits for this one. It is just long enough for a redraw that comes in several pieces.
const ECHO_MS = 2
// All terminals share one outbox, so the others' output and key echo wait for whatever this one has put into it.
export const BACKLOG_BYTES_FAIR = 4 * QUEUED_BATCH_BYTES
// While the room is out of reach nobody gains by a short queue, and programs should work on for as long as they can.
export const ROOM_SILENCE_MS = 2000
// Without a bound, a program that prints faster than the room takes it would fill the memory.
export const BACKLOG_BYTES_MAX = 8 * 1024 * 1024

type Batch = { seq: number; data: string }

/** Gathers one terminal's output into numbered batches, and holds the program back while too many wait. */
export class TerminalOutput {
  private gathered = ''
  private gatheredBytes = 0
  private backlogBytes = 0
  private seq = 0
  private timer: NodeJS.Timeout | undefined
  private isEchoDue = false
  private silenceTimer: NodeJS.Timeout | undefined
  private isRoomSilent = false
  private isPaused = false
  private isClosed = false

  constructor(
    private readonly process: Pick<TerminalProcess, 'pause' | 'resume'>,
    private readonly send: (batch: Batch) => Promise<void>,
  ) {}

  add(data: string): void {
    if (this.isClosed) return
    this.gathered += data
    this.gatheredBytes += Buffer.byteLength(data)
    if (this.gatheredBytes >= (this.backlogBytes >= BATCH_BYTES ? QUEUED_BATCH_BYTES : BATCH_BYTES)) this.flush()
    else this.timer ??= setTimeout(() => this.flush(), this.isEchoDue ? ECHO_MS : BATCH_MS)
    this.isEchoDue = false
  }

  /** The next output answers a key. What is gathered goes now, so that its timer doesn't hold the answer up. */
  expectEcho(): void {
    this.flush()
    this.isEchoDue = true
  }

  /** Sends what is gathered, takes no more, and lets the program run on. */
  close(): void {
    this.flush()
    this.isClosed = true
    this.setPaused(false)
  }

  private flush(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    if (this.gathered === '') return
    const bytes = this.gatheredBytes
    const onSent = () => this.onSent(bytes)
    this.send({ seq: ++this.seq, data: wellFormed(this.gathered) }).then(onSent, onSent)
    this.gathered = ''
    this.gatheredBytes = 0
    this.backlogBytes += bytes
    this.regulate()
  }

  private onSent(bytes: number): void {
    clearTimeout(this.silenceTimer)
    this.silenceTimer = undefined
    this.isRoomSilent = false
    this.backlogBytes -= bytes
    this.regulate()
  }

  private regulate(): void {
    const limit = this.isRoomSilent ? BACKLOG_BYTES_MAX : BACKLOG_BYTES_FAIR
    if (this.backlogBytes > limit) this.setPaused(!this.isClosed)
    else if (this.backlogBytes <= limit / 2) this.setPaused(false)
    if (this.isPaused) this.silenceTimer ??= setTimeout(() => this.onSilence(), ROOM_SILENCE_MS).unref()
  }

  private onSilence(): void {
    this.isRoomSilent = true
    this.regulate()
  }

  private setPaused(isPaused: boolean): void {
    if (isPaused === this.isPaused) return
    this.isPaused = isPaused
    if (isPaused) this.process.pause()
    else this.process.resume()
  }
}
