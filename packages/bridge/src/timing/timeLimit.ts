/** A signal that aborts after `ms`, or with `outer`. Whoever asked for it calls `end`, which aborts it too. */
export function timeLimit(ms: number, outer?: AbortSignal): { signal: AbortSignal; end(): void } {
  const life = new AbortController()
  const end = () => life.abort()
  const timer = setTimeout(() => life.abort(new Error(`It took more than ${ms / 1000} seconds.`)), ms)
  life.signal.addEventListener('abort', () => clearTimeout(timer))
  outer?.addEventListener('abort', end, { signal: life.signal })
  if (outer?.aborted) end()
  return { signal: life.signal, end }
}
