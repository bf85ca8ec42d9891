type OutputStream = { on(event: 'error', listener: (error?: unknown) => void): unknown }

/** Without a listener, a write to a stream that nobody reads any more would end the process as a crash. */
export function onClosedOutput(
  onClosed?: (error: unknown) => void,
  streams: OutputStream[] = [process.stdout, process.stderr],
): void {
  let isClosed = false
  for (const stream of streams) {
    stream.on('error', (error) => {
      if (isClosed) return
      isClosed = true
      onClosed?.(error)
    })
  }
}
