const BYTES_PER_MS = 100

/**
 * Cuts a request short when it has waited too long, or when the run ends. Each has a signal of its own: on one that lives
 * for months, `AbortSignal.any` leaves something behind each time.
 */
export async function withinLimit<T>(
  life: AbortSignal,
  limitMs: number,
  request: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const own = new AbortController()
  const end = () => own.abort(life.reason)
  const timer = setTimeout(() => own.abort(new Error(`no answer in ${Math.ceil(limitMs / 1000)} seconds`)), limitMs)
  life.addEventListener('abort', end)
  if (life.aborted) end()
  try {
    return await request(own.signal)
  } finally {
    clearTimeout(timer)
    life.removeEventListener('abort', end)
  }
}

/** What a file may take on top, on a slow line. */
export function timeForBytes(bytes: number): number {
  return bytes / BYTES_PER_MS
}
