export interface Clock {
  now(): number
  /** Calls `wake` at that time or sooner, and answers a function that calls it off. */
  wakeAt(time: number, wake: () => void): () => void
}

// Timers stand still while the computer sleeps, so a long one would come far too late.
const LONGEST_WAIT_MS = 10_000

export const realClock: Clock = {
  now: () => Date.now(),
  wakeAt(time, wake) {
    const timer = setTimeout(wake, Math.min(time - Date.now(), LONGEST_WAIT_MS))
    return () => clearTimeout(timer)
  },
}
