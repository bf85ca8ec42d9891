/** How long to wait after that many failures in a row: each time twice as long, up to the longest. */
export function retryDelay(earlierFailures: number, firstMs: number, longestMs: number): number {
  return Math.min(firstMs * 2 ** earlierFailures, longestMs)
}
