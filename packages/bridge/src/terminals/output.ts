import { wellFormed } from '@varlo/protocol'
import type { TerminalProcess } from './types'

const BATCH_BYTES = 16_384
// Each batch costs a round trip to the room, so one that has to queue behind others anyway may as well be larger.
const QUEUED_BATCH_BYTES = 4 * BATCH_BYTES
const BATCH_MS = 30
// Someone waits for this one. It is just long enough for a redraw that comes in several pieces.
const ECHO_MS = 2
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
    const onSent = () => this.changeBacklog(-bytes)
    this.send({ seq: ++this.seq, data: wellFormed(this.gathered) }).then(onSent, onSent)
    this.gathered = ''
    this.gatheredBytes = 0
    this.changeBacklog(bytes)
  }

  private changeBacklog(bytes: number): void {
    this.backlogBytes += bytes
    if (this.backlogBytes > BACKLOG_BYTES_MAX) this.setPaused(!this.isClosed)
    else if (this.backlogBytes <= BACKLOG_BYTES_MAX / 2) this.setPaused(false)
  }

  private setPaused(isPaused: boolean): void {
    if (isPaused === this.isPaused) return
    this.isPaused = isPaused
    if (isPaused) this.process.pause()
    else this.process.resume()
  }
}
