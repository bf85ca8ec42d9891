export interface StopSignal {
  signal: AbortSignal
  cleanup(): void
}

const STOP_SIGNALS = ['SIGINT', 'SIGTERM'] as const

let isInterrupted = false

/** The first SIGINT or SIGTERM asks a command to stop in order. A second of the same kind ends the process at once. */
export function makeStopSignal(given?: AbortSignal): StopSignal {
  if (given) return { signal: given, cleanup: () => {} }
  const stopping = new AbortController()
  const stop = (name: NodeJS.Signals) => {
    isInterrupted ||= name === 'SIGINT'
    stopping.abort()
  }
  for (const name of STOP_SIGNALS) process.once(name, stop)
  return {
    signal: stopping.signal,
    cleanup() {
      for (const name of STOP_SIGNALS) process.off(name, stop)
    },
  }
}

/**
 * The last thing that a command does. After Ctrl-C, a shell leaves its loop, and what stands behind `&&`, only when the
 * signal itself has ended the command.
 */
export function endIfInterrupted(): void {
  if (!isInterrupted) return
  process.removeAllListeners('SIGINT')
  process.kill(process.pid, 'SIGINT')
}
