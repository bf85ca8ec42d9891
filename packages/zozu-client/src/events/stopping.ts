/** A switch of one's own that the outer signal throws too. Throwing it lets go of the outer one. */
export function switchUnder(outer: AbortSignal | undefined): AbortController {
  const inner = new AbortController()
  if (outer?.aborted) inner.abort()
  outer?.addEventListener('abort', () => inner.abort(), { signal: inner.signal })
  return inner
}

export function whenStopped(signal: AbortSignal): Promise<void> {
  if (signal.aborted) return Promise.resolve()
  return new Promise((resolve) => signal.addEventListener('abort', () => resolve(), { once: true }))
}
