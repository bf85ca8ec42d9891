import { fieldsOf, textOf } from '@varlo/protocol/foreignValues'
import { isRecord } from '@varlo/protocol/isRecord'
import type { EventOccurrence } from '@varlo/protocol/mcp/events'

/** An event of any remote server, whose cursor means something only to that server. */
export interface RemoteEvent extends Omit<EventOccurrence, 'cursor'> {
  cursor?: string | null
}

/** Nothing for what lacks an id or a name. */
export function readRemoteEvent(value: unknown): RemoteEvent | undefined {
  if (!isRecord(value)) return undefined
  const [eventId, name] = [textOf(value.eventId), textOf(value.name)]
  if (!eventId || !name) return undefined
  const timestamp = textOf(value.timestamp) ?? new Date().toISOString()
  return { eventId, name, timestamp, data: fieldsOf(value.data), cursor: cursorOf(value.cursor) }
}

/** Empty is a cursor too, and goes back as it came. */
export function cursorOf(value: unknown): string | null | undefined {
  return value === null || typeof value === 'string' ? value : undefined
}
