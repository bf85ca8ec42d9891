import { MINUTE } from '../../words/format'
import { type CallLog, failureFields, shortId, wholeSeconds } from './callLog'
import type { ParticipationId } from './callState'

const HEARTBEAT_MS = 20_000
const RETRY_MS = [2_000, 4_000, 8_000]
const LATE_MS = 5_000
const BEATS_PER_LINE = 15
/** The room drops a join that is silent for so long, and another call may begin. */
export const DROPPED_AFTER_MS = MINUTE

/** The member can't be in that call any more. */
export function isForGood({ code }: { code?: string }): boolean {
  return code === 'not_found' || code === 'forbidden'
}

interface HeartbeatOptions {
  send(participationId: ParticipationId): Promise<unknown>
  /** The member can't be in this call any more. */
  onRefused(): void
  /** The room has ended this join; another may follow. */
  onDropped(): void
  log: CallLog
}

interface Beating {
  participationId: ParticipationId
  isInFlight: boolean
  /** A catch-up came while a beat was in flight. */
  beatsAgain: boolean
}

/** Keeps one join at a time alive in the room. */
export class Heartbeat {
  private beating?: Beating
  private timer?: ReturnType<typeof setTimeout>
  private lastGoodAt?: number
  private failures = 0
  private beats = 0

  constructor(private readonly options: HeartbeatOptions) {}

  get health() {
    const { beats, failures, lastGoodAt } = this
    return { beats, failures, lastOkSecondsAgo: lastGoodAt === undefined ? null : this.quietSeconds(Date.now()) }
  }

  /** Tells it also once the heartbeat has stopped. */
  get isOutOfTouch(): boolean {
    return Date.now() - (this.lastGoodAt ?? Date.now()) >= DROPPED_AFTER_MS
  }

  start(participationId: ParticipationId): void {
    this.beating = { participationId, isInFlight: false, beatsAgain: false }
    this.lastGoodAt = Date.now()
    this.failures = 0
    this.schedule(this.beating, HEARTBEAT_MS)
  }

  stop(): void {
    clearTimeout(this.timer)
    this.beating = undefined
  }

  catchUp(why: string): void {
    if (!this.beating) return
    this.options.log('info', 'catching up', { why, quietSeconds: this.quietSeconds(Date.now()) })
    if (this.beating.isInFlight) this.beating.beatsAgain = true
    else this.schedule(this.beating, 0)
  }

  private schedule(beating: Beating, waitMs: number): void {
    clearTimeout(this.timer)
    const dueAt = Date.now() + waitMs
    this.timer = setTimeout(() => {
      const lateMs = Date.now() - dueAt
      if (lateMs > LATE_MS) this.options.log('warn', 'heartbeat ran late', { lateSeconds: wholeSeconds(lateMs) })
      void this.beat(beating)
    }, waitMs)
  }

  private async beat(beating: Beating): Promise<void> {
    const sentAt = Date.now()
    beating.isInFlight = true
    try {
      await this.options.send(beating.participationId)
      if (beating === this.beating) this.succeeded(beating, sentAt)
    } catch (error) {
      if (beating === this.beating) this.failed(beating, sentAt, error)
    }
    beating.isInFlight = false
    beating.beatsAgain = false
  }

  private succeeded(beating: Beating, sentAt: number): void {
    const { log } = this.options
    const beats = ++this.beats
    if (this.failures > 0)
      log('info', 'heartbeat ok again', { after: this.failures, quietSeconds: this.quietSeconds(sentAt) })
    else log('debug', 'heartbeat ok', { beat: beats, ms: Date.now() - sentAt })
    if (beats % BEATS_PER_LINE === 1) log('info', 'heartbeats ok', { beats, join: shortId(beating.participationId) })
    this.failures = 0
    // The answer to a beat from before a sleep comes after it.
    this.lastGoodAt = sentAt
    this.schedule(beating, beating.beatsAgain ? 0 : HEARTBEAT_MS)
  }

  private failed(beating: Beating, sentAt: number, error: unknown): void {
    const { log, onRefused, onDropped } = this.options
    const failure = failureFields(error)
    const join = shortId(beating.participationId)
    if (isForGood(failure)) {
      log('warn', 'the room refused this join for good; ending the call here', { join, ...failure })
      onRefused()
    } else if (failure.code === 'conflict') {
      log('warn', 'the room dropped this join', { join, quietSeconds: this.quietSeconds(sentAt) })
      onDropped()
    } else {
      const waitMs = RETRY_MS[Math.min(++this.failures, RETRY_MS.length) - 1] ?? HEARTBEAT_MS
      log('warn', 'heartbeat failed', { ...failure, failures: this.failures, retryInSeconds: wholeSeconds(waitMs) })
      this.schedule(beating, waitMs)
    }
  }

  private quietSeconds(until: number): number {
    return wholeSeconds(until - (this.lastGoodAt ?? until))
  }
}
