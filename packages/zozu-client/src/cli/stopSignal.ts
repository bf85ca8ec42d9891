export interface StopSignal {
  signal: AbortSignal
  cleanup(): void
}

const STOP_SIGNALS = ['SIGINT', 'SIGTERM'] as const

/** The first SIGINT or SIGTERM asks a command to stop in order. A second of the same kind ends the process at once. */
export function makeStopSignal(given?: AbortSignal): StopSignal {
  if (given) return { signal: given, cleanup: () => {} }
  const stopping = new AbortController()
  const stop = () => stopping.abort()
  for (const name of STOP_SIGNALS) process.once(name, stop)
  return {
    signal: stopping.signal,
    cleanup() {
      for (const name of STOP_SIGNALS) process.off(name, stop)
    },
  }
}
