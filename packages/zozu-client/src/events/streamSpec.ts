import type { StreamArguments } from '@varlo/protocol/mcp/eventParams'
import type { EventOccurrence, LocalMcpEventName } from '@varlo/protocol/mcp/events'
import { type EventFilter, matchesEventFilter } from './filters'

/** One stream that a wait or tail follows: what it is narrowed to, and where it starts. */
export interface EventStreamSpec extends StreamArguments {
  name: LocalMcpEventName
  after?: string
  afterMessageId?: string
  skipMessageIds?: ReadonlySet<unknown>
  filter?: EventFilter
  /** The filter's thread is its root already. */
  threadResolved?: boolean
  seenEventIds?: { has(eventId: string): boolean }
}

export function argumentsOf({
  teamId,
  channelId,
  runIds,
  pairId,
  projectId,
  readyOnly,
}: EventStreamSpec): StreamArguments {
  return { teamId, channelId, runIds: runIds?.length ? runIds : undefined, pairId, projectId, readyOnly }
}

export function isWanted({ seenEventIds, skipMessageIds, filter }: EventStreamSpec, event: EventOccurrence): boolean {
  if (seenEventIds?.has(event.eventId) || skipMessageIds?.has(event.data.messageId)) return false
  return matchesEventFilter(event, filter)
}
