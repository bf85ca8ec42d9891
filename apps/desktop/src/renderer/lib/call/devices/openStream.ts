/** A device that lives no longer than `signal`. One that opens after that is stopped at once, and this fails. */
export async function openStream(opening: Promise<MediaStream>, signal: AbortSignal): Promise<MediaStream> {
  const stream = await opening
  const stop = () => {
    for (const track of stream.getTracks()) track.stop()
  }
  if (signal.aborted) stop()
  signal.throwIfAborted()
  signal.addEventListener('abort', stop)
  return stream
}
