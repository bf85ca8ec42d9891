import type { Clock } from '../clock'
import type { Scheduler } from '../engine/scheduler'

// A month has 43,200 minutes, and a test that skips one shouldn't wait for a cron in each of them.
const MAX_CRON_STOPS = 100

/** Stands still until a test moves it. */
export class TestClock implements Clock {
  constructor(private time: number) {}

  now(): number {
    return this.time
  }

  wakeAt(): () => void {
    return () => {}
  }

  mayDelete(): boolean {
    return true
  }

  /** What was due meanwhile runs late. */
  async jump(ms: number, scheduler: Scheduler): Promise<void> {
    await scheduler.finished()
    this.time += Math.ceil(ms)
    scheduler.wake()
    await scheduler.finished()
  }

  /** Stops at each scheduled function's own time on the way. */
  async advance(ms: number, scheduler: Scheduler): Promise<void> {
    // Somebody set it back.
    if (ms < 0) return this.jump(ms, scheduler)
    const target = this.time + Math.ceil(ms)
    await scheduler.finished()
    while (this.time < target) {
      const nextCronAt = Math.max(scheduler.nextCronAt, this.time + Math.ceil(ms / MAX_CRON_STOPS))
      this.time = Math.max(this.time, Math.min(scheduler.nextJobAt, nextCronAt, target))
      scheduler.wake()
      await scheduler.finished()
    }
  }
}
