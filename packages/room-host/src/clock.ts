import { uptime } from 'node:os'

export interface Clock {
  now(): number
  /** Calls `wake` at that time or sooner, and answers a function that calls it off. */
  wakeAt(time: number, wake: () => void): () => void
  /** False for some minutes after a jump ahead: whatever is deleted by its age waits, since the new time may be wrong. */
  mayDelete(): boolean
}

// Timers stand still while the computer sleeps, so a long one would come far too late.
const LONGEST_WAIT_MS = 10_000
const LOOK_EVERY_MS = 5000
const JUMP_MS = 60_000
const DOUBT_FOR_MS = 60_000
const KEEP_FOR_MS = 10 * 60_000
const LONG_PAUSE_MS = 7 * 24 * 60 * 60_000

/**
 * The computer's clock, except that a sudden other time counts only once it has stood for a minute: until then this one
 * goes on from before. The system's uptime tells a jump from a sleep, which it counts.
 */
export class SteadyClock implements Clock {
  private known: { time: number; upMs: number }
  private doubtedAt: number | undefined
  private keepUntilUpMs = 0

  constructor(
    private readonly wallTime = () => Date.now(),
    private readonly upMs = () => uptime() * 1000,
  ) {
    this.known = { time: wallTime(), upMs: upMs() }
  }

  /** Takes the latest time that is in the room's data. Time may have passed since, but it can't have gone back. */
  goOnFrom(lastTime: number): void {
    const { time, upMs } = this.known
    this.known = { time: Math.max(time, lastTime), upMs }
    if (lastTime > 0 && time > lastTime + LONG_PAUSE_MS) this.keepUntilUpMs = upMs + KEEP_FOR_MS
  }

  now(): number {
    const wall = this.wallTime()
    const isSoonAfter = wall >= this.known.time && wall < this.known.time + LOOK_EVERY_MS
    if (isSoonAfter && this.doubtedAt === undefined) return wall
    const upMs = this.upMs()
    const expected = this.known.time + upMs - this.known.upMs
    if (Math.abs(wall - expected) > JUMP_MS) {
      this.doubtedAt ??= upMs
      if (upMs < this.doubtedAt + DOUBT_FOR_MS) return Math.round(expected)
      if (wall > expected) this.keepUntilUpMs = upMs + KEEP_FOR_MS
    }
    this.doubtedAt = undefined
    this.known = { time: wall, upMs }
    return wall
  }

  wakeAt(time: number, wake: () => void): () => void {
    const timer = setTimeout(wake, Math.min(time - this.now(), LONGEST_WAIT_MS))
    return () => clearTimeout(timer)
  }

  mayDelete(): boolean {
    return this.upMs() >= this.keepUntilUpMs
  }
}
