export const SECOND_MS = 1_000
export const MINUTE_MS = 60 * SECOND_MS
export const HOUR_MS = 60 * MINUTE_MS
export const DAY_MS = 24 * HOUR_MS

/** A time that doesn't fall behind the one before it, unless that came from a clock which has since been set right. */
export function timeAfter(before: number, now: number): number {
  return before > now + MINUTE_MS ? now : Math.max(now, before)
}
