import { textOf } from '@varlo/protocol/foreignValues'
import { collapsed, printable } from '../../events/eventLine'
import type { RemoteEvent } from '../../webhooks/remoteEvent'

/** One event is always one line. */
export function formatRemoteEventLine(
  { timestamp, cursor, name, eventId, data }: RemoteEvent,
  source?: string,
): string {
  const summary =
    textOf(data.preview) ?? textOf(data.body) ?? textOf(data.title) ?? textOf(data.state) ?? JSON.stringify(data)
  const words = [timestamp, cursor && `[${cursor}]`, name, source === 'gap_poll' && '(gap)', `(${eventId}):`]
  return printable(`${words.filter(Boolean).join(' ')} ${collapsed(summary)}`)
}
