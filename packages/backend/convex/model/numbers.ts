/**
 * For what readers follow by number. By the clock, so that a room put back from a backup or cut off by a power cut gives
 * out no number that a reader has seen: it would pass over what comes with it.
 */
export function nextNumber(last: number): number {
  return Math.max(last + 1, Date.now())
}
