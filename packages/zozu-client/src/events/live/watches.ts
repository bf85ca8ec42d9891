import type { StreamArguments } from '@varlo/protocol/mcp/eventParams'
import { type EventOccurrence, PAIR_EVENT } from '@varlo/protocol/mcp/events'
import { retryDelay } from '@varlo/protocol/retryDelay'
import { fitsLoosely } from '@varlo/protocol/shapes'
import { type GenericValidator, type Infer, v } from 'convex/values'
import type { Args, ZozuClient } from '../../client/zozuClient'
import { badResponse } from '../../errors'
import { positionOf } from '../cursors'
import {
  alertToOccurrence,
  bySeq,
  isAlertIn,
  pairMessageToOccurrence,
  runChangeToOccurrence,
  vAlerts,
  vPairMessagesPage,
  vRunChangesPage,
} from '../occurrences'
import { pollZozuEvents } from '../poll'
import { type BoardChanges, vBoard } from './boardChanges'
import type { Delivery } from './delivery'

const NEWEST_WATCHED = 50
const FIRST_RETRY_MS = 100
const LONGEST_RETRY_MS = 5000

/** The watch shows the newest 50. When more than those have come, polls fill the gap. */
export function watchNumbered(client: ZozuClient, args: StreamArguments, delivery: Delivery): void {
  const { teamId, channelId, pairId = '' } = args
  const fillGap = gapFiller(client, args, delivery)

  function take<Item extends { seq: number }>(newest: Item[], toEvents: (item: Item) => EventOccurrence | []) {
    const fresh = bySeq(newest).filter(({ seq }) => seq > delivery.position)
    const mayHaveGap = newest.length >= NEWEST_WATCHED && fresh.length === newest.length
    return mayHaveGap ? fillGap() : delivery.handOver(fresh.flatMap(toEvents), fresh.at(-1)?.seq)
  }

  if (delivery.name === PAIR_EVENT) {
    watch(client, delivery, 'pairs.messages', { pairId, limit: NEWEST_WATCHED }, vPairMessagesPage, ({ messages }) =>
      take(messages, (message) => pairMessageToOccurrence(pairId, message)),
    )
  } else {
    watch(
      client,
      delivery,
      'messages.addressed',
      { teamId, includeWork: true, limit: NEWEST_WATCHED },
      vAlerts,
      (alerts) => take(alerts, (alert) => (isAlertIn(alert, channelId) ? alertToOccurrence(alert) : [])),
    )
    // What is addressed elsewhere goes on coming, so only this tells that the channel is gone.
    if (channelId) watch(client, delivery, 'channels.whoIsTyping', { teamId, channelId }, v.any(), async () => {})
  }
}

/** The watch shows what changed after a time, so each advance needs a new one. */
export function watchRuns(client: ZozuClient, args: StreamArguments, delivery: Delivery, after: number): void {
  const asked = { teamId: args.teamId, runIds: args.runIds, after }
  let isReplaced = false
  const stop = watch(client, delivery, 'runs.changes', asked, vRunChangesPage, async ({ changes, cursor }) => {
    if (isReplaced) return
    await delivery.handOver(changes.map(runChangeToOccurrence), cursor)
    if (cursor <= after || delivery.signal.aborted) return
    isReplaced = true
    stop()
    watchRuns(client, args, delivery, cursor)
  })
}

export function watchBoard(client: ZozuClient, asked: Args, delivery: Delivery, changes: BoardChanges): void {
  watch(client, delivery, 'tasks.board', asked, vBoard, (board) =>
    delivery.handOverWhole(changes.next(board, Date.now())),
  )
}

/** Until the stream is over, or the returned function is called. */
function watch<Shape extends GenericValidator>(
  client: ZozuClient,
  delivery: Delivery,
  fn: string,
  args: Args,
  shape: Shape,
  take: (update: Infer<Shape>) => Promise<void>,
): () => void {
  const misshapen = () => badResponse(`The answer of ${fn} had an unexpected shape.`)
  const stop = client.watch(
    fn,
    args,
    (update) => delivery.step(() => (fitsLoosely(shape, update) ? take(update) : delivery.report(misshapen()))),
    (error) => delivery.step(() => delivery.report(error)),
  )
  delivery.signal.addEventListener('abort', stop)
  return () => {
    delivery.signal.removeEventListener('abort', stop)
    stop()
  }
}

/** A poll that fails is tried again by the clock: no further update may ever come to show the gap. */
function gapFiller(client: ZozuClient, args: StreamArguments, delivery: Delivery): () => Promise<void> {
  const { name, signal } = delivery
  let failures = 0
  let retry: NodeJS.Timeout | undefined
  signal.addEventListener('abort', () => clearTimeout(retry))

  async function tryLater(error: unknown): Promise<undefined> {
    await delivery.report(error)
    const delayMs = retryDelay(failures++, FIRST_RETRY_MS, LONGEST_RETRY_MS)
    if (!signal.aborted) retry = setTimeout(() => delivery.step(fill), delayMs).unref()
  }

  async function fill(): Promise<void> {
    clearTimeout(retry)
    while (!signal.aborted) {
      const cursor = delivery.position
      const asked = { name, arguments: args, cursor, allowBareCursor: true, maxEvents: 100, signal }
      const page = await pollZozuEvents(client, asked).catch(tryLater)
      if (!page) return
      failures = 0
      await delivery.handOver(page.events, positionOf(page))
      if (!page.hasMore || positionOf(page) <= cursor) return
    }
  }

  return fill
}
