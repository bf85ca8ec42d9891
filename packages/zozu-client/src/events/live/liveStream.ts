import { parseArguments, type StreamArguments } from '@varlo/protocol/mcp/eventParams'
import { type EventOccurrence, RUN_EVENT, TASK_EVENT } from '@varlo/protocol/mcp/events'
import type { ZozuClient } from '../../client/zozuClient'
import { formatCursor, parseCursor, positionOf } from '../cursors'
import { type PollOptions, pollZozuEvents } from '../poll'
import { mapZozuError } from '../streamErrors'
import { BoardChanges, vBoard } from './boardChanges'
import { Delivery, type EventStreamOutcome, type StreamConsumer } from './delivery'
import { watchBoard, watchNumbered, watchRuns } from './watches'

// What lies beyond them is read once the stream is live.
const CATCH_UP_PAGES = 10

export type StreamOptions = Omit<PollOptions, 'maxEvents'> & { signal: AbortSignal }

/** What had happened before the stream became live, and how it goes on from there. */
interface Backlog {
  events: EventOccurrence[]
  position: number
  truncated: boolean
  watch(delivery: Delivery): void
}

/** Hands over every event once and in order, until the signal fires or the room refuses the caller for good. */
export async function streamZozuEvents(
  client: ZozuClient,
  options: StreamOptions,
  consumer: StreamConsumer,
): Promise<EventStreamOutcome> {
  const { name, signal } = options
  const args = parseArguments(name, options.arguments)
  const start = parseCursor(name, options.cursor, options.allowBareCursor)
  const backlog = signal.aborted
    ? undefined
    : await (name === TASK_EVENT ? readBoard : catchUp)(client, options, args, start).catch((error) => {
        if (!signal.aborted) throw mapZozuError(error)
      })
  if (!backlog) return { cursor: formatCursor(name, start ?? 0), terminated: false }

  const { events, position, truncated } = backlog
  const delivery = new Delivery(name, events[0] ? (start ?? positionOf(events[0]) - 1) : position, consumer, signal)
  delivery.step(async () => {
    await consumer.onActive({ cursor: formatCursor(name, delivery.position), truncated })
    await delivery.handOver(events, position)
  })
  if (!signal.aborted) backlog.watch(delivery)
  return delivery.outcome()
}

async function catchUp(
  client: ZozuClient,
  options: StreamOptions,
  args: StreamArguments,
  start?: number,
): Promise<Backlog> {
  let page = await pollZozuEvents(client, options)
  const { events, truncated } = page
  for (let pages = 1; start !== undefined && page.hasMore && pages < CATCH_UP_PAGES; pages++) {
    page = await pollZozuEvents(client, { ...options, cursor: page.cursor })
    events.push(...page.events)
  }
  const position = positionOf(page)
  const watch = (delivery: Delivery) =>
    options.name === RUN_EVENT ? watchRuns(client, args, delivery, position) : watchNumbered(client, args, delivery)
  return { events, position, truncated, watch }
}

/** A board's past can't be read again: a cursor only says where the numbers go on. */
async function readBoard(
  client: ZozuClient,
  options: StreamOptions,
  args: StreamArguments,
  start?: number,
): Promise<Backlog> {
  const { maxAgeMs = 0, signal } = options
  const asked = { teamId: args.teamId, projectId: args.projectId, includeClosed: true }
  const board = await client.ask('tasks.board', asked, vBoard, signal)
  const changes = new BoardChanges(board, start ?? 0, args.readyOnly)
  const events = start === undefined && maxAgeMs > 0 ? changes.replay(board, Date.now() - maxAgeMs) : []
  const watch = (delivery: Delivery) => watchBoard(client, asked, delivery, changes)
  return { events, position: changes.position, truncated: start !== undefined, watch }
}
