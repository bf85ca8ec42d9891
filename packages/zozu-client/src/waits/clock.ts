import { setTimeout as sleep } from 'node:timers/promises'

export interface Clock {
  now(): number
  /** Ends early, without failing, when the signal fires. */
  sleep(ms: number, signal?: AbortSignal): Promise<void>
}

const SHORTEST_WAIT_MS = 1000
const LONGEST_WAIT_MS = 600_000

export const realClock: Clock = {
  now: () => Date.now(),
  sleep: (ms, signal) => sleep(ms, undefined, { signal }).catch(() => {}),
}

export function boundedWait(waitMs: number): number {
  return clamp(waitMs, SHORTEST_WAIT_MS, LONGEST_WAIT_MS)
}

export function clamp(value: number, least: number, most: number): number {
  return Math.min(Math.max(value, least), most)
}
