import { collapsed, printable } from '../../events/eventLine'
import type { RemoteEvent } from '../../webhooks/remoteEvent'

/** One event is always one line. */
export function formatRemoteEventLine(
  { timestamp, cursor, name, eventId, data }: RemoteEvent,
  source?: string,
): string {
  // A message that holds only a file has an empty text.
  const summary =
    [data.preview, data.body, data.title, data.state].find((text) => typeof text === 'string') ?? JSON.stringify(data)
  const words = [timestamp, cursor && `[${cursor}]`, name, source === 'gap_poll' && '(gap)', `(${eventId}):`]
  return printable(`${words.filter(Boolean).join(' ')} ${collapsed(summary)}`)
}
