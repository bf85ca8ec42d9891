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
  return { eventId, name, timestamp, data: recordOf(value.data) ?? {}, cursor: cursorOf(value.cursor) }
}

export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

export function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined
}

export function recordOf(value: unknown): Record<string, unknown> | undefined {
  return isRecord(value) ? value : undefined
}

export function cursorOf(value: unknown): string | null | undefined {
  return value === null ? null : textOf(value)
}
