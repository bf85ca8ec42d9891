/*
 * Answers one poll with a page of events and the cursor to ask with next. `pollZozuEvents` turns
 * arguments and cursor into a `Question`, the reader for the stream's name turns that into a
 * `Page`, and the poll cuts the page to its limit. Positions inside a page are plain numbers of
 * their own stream and become cursor text only at the end. What a reader throws leaves through
 * `mapZozuError`.
 */
import { eventLimit, nextPollMs, parseArguments, type StreamArguments } from '@varlo/protocol/mcp/eventParams'
import {
  type EventOccurrence,
  EventsProtocolError,
  type LocalMcpEventName,
  MCP_EVENTS_ERROR,
  MESSAGE_EVENT,
  PAIR_EVENT,
  RUN_EVENT,
  TASK_EVENT,
} from '@varlo/protocol/mcp/events'
import { COMPLETE } from '@varlo/protocol/mcp/revisions'
import type { ZozuClient } from '../client/zozuClient'
import { formatCursor, parseCursor, positionOf } from './cursors'
import {
  alertToOccurrence,
  bySeq,
  isAlertIn,
  pairMessageToOccurrence,
  runChangeToOccurrence,
  vAlerts,
  vPairMessagesPage,
  vRunChangesPage,
} from './occurrences'
import { mapZozuError } from './streamErrors'

export const ALERTS_PER_PAGE = 50
const PAIR_LOOK_BACK = 200

export interface PollOptions {
  name: LocalMcpEventName
  arguments?: unknown
  /** Without one the poll starts at the present, or `maxAgeMs` back. */
  cursor?: unknown
  maxAgeMs?: number
  maxEvents?: number
  allowBareCursor?: boolean
  signal?: AbortSignal
}

export type EventPollResult = Awaited<ReturnType<typeof pollZozuEvents>>

interface Question extends StreamArguments {
  /**
   * At most one of `after` and `since` is set: a cursor rules out the look back.
   */
  after?: number
  since?: number
  limit: number
  signal?: AbortSignal
}

interface Page {
  events: EventOccurrence[]
  /**
   * Where the next poll goes on if the whole page is handed out; a cut page uses its last
   * delivered event instead.
   */
  position: number
  hasMore?: boolean
  truncated?: boolean
}

const READERS = { [MESSAGE_EVENT]: readAlerts, [PAIR_EVENT]: readPairMessages, [RUN_EVENT]: readRunChanges }

/** It keeps no state: a poll that failed can be repeated with the same cursor. Whoever shows the events calls `noteHeard`. */
export async function pollZozuEvents(client: ZozuClient, options: PollOptions) {
  const { name, maxAgeMs = 0, signal } = options
  // `READERS` has no entry for this stream, so the refusal must come before the lookup.
  if (name === TASK_EVENT) {
    const message = `${name} is a live push-only event stream; use events/stream instead of events/poll.`
    throw new EventsProtocolError(MCP_EVENTS_ERROR.UNSUPPORTED, message, { feature: 'deliveryMode', value: 'poll' })
  }
  const args = parseArguments(name, options.arguments)
  const after = parseCursor(name, options.cursor, options.allowBareCursor)
  // At time 100000 an age of 60000 gives 40000; an age beyond the clock is held at 0.
  const since = after === undefined && maxAgeMs > 0 ? Math.max(0, Date.now() - maxAgeMs) : undefined
  const limit = eventLimit(options.maxEvents)
  const page = await READERS[name](client, { ...args, after, since, limit, signal }).catch((error) => {
    throw mapZozuError(error)
  })
  const events = page.events.slice(0, limit)
  // With a limit of 2 and events at 5, 6 and 7, the cursor must stand at 6, or the event at 7
  // would be lost.
  const cutAt = page.events.length > limit ? events.at(-1) : undefined
  const hasMore = cutAt !== undefined || page.hasMore === true
  const cursor = formatCursor(name, cutAt ? positionOf(cutAt) : page.position)
  return { ...COMPLETE, events, cursor, hasMore, truncated: page.truncated === true, nextPollMs: nextPollMs(hasMore) }
}

async function readAlerts(
  client: ZozuClient,
  { teamId, channelId, after, since, ...question }: Question,
): Promise<Page> {
  const ask = (choice: object) =>
    client.look('messages.addressed', { teamId, includeWork: true, ...choice }, vAlerts, question.signal)
  // Asked first: an alert that came between an empty look back and this would be passed over.
  const start = after ?? (await ask({ limit: 1 }))[0]?.seq ?? 0
  if (after === undefined && since === undefined) return { events: [], position: start }
  const limit = after === undefined ? ALERTS_PER_PAGE : Math.min(question.limit, ALERTS_PER_PAGE)
  // Position and `hasMore` come from the alerts before the channel filter, so a page with nothing
  // for this channel still moves the cursor on.
  const alerts = bySeq(await ask({ after, since, limit }))
  return {
    events: alerts.filter((alert) => isAlertIn(alert, channelId)).map(alertToOccurrence),
    position: alerts.at(-1)?.seq ?? start,
    hasMore: alerts.length === limit,
  }
}

async function readPairMessages(client: ZozuClient, question: Question): Promise<Page> {
  const { pairId = '', after, since, limit, signal } = question
  const choice = after === undefined ? { limit: since === undefined ? 1 : PAIR_LOOK_BACK } : { afterSeq: after, limit }
  const { messages, seq } = await client.ask('pairs.messages', { pairId, ...choice }, vPairMessagesPage, signal)
  const eventsOf = (chosen: typeof messages) => chosen.map((message) => pairMessageToOccurrence(pairId, message))
  if (after === undefined) {
    const recent = since === undefined ? [] : messages.filter(({ at }) => at >= since)
    // All 200 messages are recent and none is the first, so the look back may have missed older
    // ones.
    const truncated = recent.length === PAIR_LOOK_BACK && recent.every(({ number, seq }) => (number ?? seq) > 1)
    return { events: eventsOf(recent), position: seq, truncated }
  }
  const last = messages.at(-1)?.seq ?? after
  // With a limit of 2, messages 4 and 5 and a `seq` of 9, the next poll goes on from 5. A page
  // that isn't full jumps to 9.
  const hasMore = messages.length === limit && last < seq
  return { events: eventsOf(messages), position: hasMore ? last : Math.max(last, seq), hasMore }
}

async function readRunChanges(client: ZozuClient, { teamId, runIds, after, since, signal }: Question): Promise<Page> {
  // A run's position is a time in milliseconds, so cursor and look back share one field. The limit
  // isn't sent: the caller cuts the page.
  const page = await client.ask('runs.changes', { teamId, runIds, after: after ?? since }, vRunChangesPage, signal)
  return { events: page.changes.map(runChangeToOccurrence), position: page.cursor, hasMore: page.more }
}
