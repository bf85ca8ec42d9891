/*
 * Reads an agent's event streams by numeric position: run changes come from the change feed, and
 * other events from the agent's alerts. `startOf` picks a first position and `expiredUpTo` tells
 * how far back reading is possible. `readEvents` returns a page with the position to go on from,
 * and `showEvent` gives one of its events the form that is sent out.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { utf8ToBytes } from '@noble/hashes/utils.js'
import {
  alertFacts,
  type EventFacts,
  type EventOccurrence,
  RUN_EVENT,
  runChangeFacts,
  toOccurrence,
} from '@varlo/protocol/mcp/events'
import { formatEv1Cursor } from '@varlo/protocol/mcp/remoteCursors'
import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { toBase64Url } from '../base64url'
import { alertCounterOf, listAlerts, MAX_LISTED_ALERTS } from '../messages/alerts'
import { changesAfter } from '../runs/changeFeed'
import { lastChangeIn } from '../runs/runs'
import { openViewer } from '../runs/viewer'
import type { Subscription } from './subscriptions'

export type Stream = Pick<Subscription, 'name' | 'args'>

export interface EventPage {
  events: EventFacts[]
  /** Past what was read, which may be more than the stream's arguments let through. */
  cursor: number
  hasMore: boolean
}

/** Where a reader without a cursor starts: just before the first event from `since` on, else at the present. */
export async function startOf(ctx: QueryCtx, agent: Doc<'members'>, { name }: Stream, since?: number): Promise<number> {
  // `since` serves directly as a position here. The last change caps it, so a later `since` can't
  // skip changes still to come.
  if (name === RUN_EVENT) return Math.min(await lastChangeIn(ctx, agent.teamId), since ?? Number.POSITIVE_INFINITY)
  const [first] = since === undefined ? [] : await listAlerts(ctx, agent, { since, limit: 1 })
  // Reading goes on after the returned number, so a first alert with `seq` 8 gives 7.
  return first ? first.seq - 1 : ((await alertCounterOf(ctx, agent._id))?.seq ?? 0)
}

/** Events up to this number are no longer kept. */
export async function expiredUpTo(ctx: QueryCtx, agent: Doc<'members'>, { name }: Stream): Promise<number> {
  return name === RUN_EVENT ? 0 : ((await alertCounterOf(ctx, agent._id))?.expiredSeq ?? 0)
}

export async function readEvents(
  ctx: QueryCtx,
  agent: Doc<'members'>,
  { name, args }: Stream,
  after: number,
  most: number,
): Promise<EventPage> {
  if (name === RUN_EVENT) {
    const { changes, cursor, more } = await changesAfter(ctx, openViewer(ctx, agent), { runIds: args.runIds, after })
    const events = changes.slice(0, most).map(runChangeFacts)
    // With three changes and `most` 1, the cursor must stop at the first one's position, or the
    // other two would be passed over.
    const last = changes.length > most ? events.at(-1) : undefined
    return last ? { events, cursor: last.position, hasMore: true } : { events, cursor, hasMore: more }
  }
  const limit = Math.min(most, MAX_LISTED_ALERTS)
  const alerts = await listAlerts(ctx, agent, { after, limit })
  // The channel is filtered after the page is cut. At a limit of 1, an alert 5 from another
  // channel gives no events, cursor 5 and `hasMore` true, so callers must read on after an empty
  // page.
  const events = alerts.filter(({ channelId }) => channelId === (args.channelId ?? channelId)).map(alertFacts)
  return { events, cursor: alerts.at(-1)?.seq ?? after, hasMore: alerts.length === limit }
}

export function showEvent(facts: EventFacts): EventOccurrence {
  // It depends on the seed alone, so showing the same facts again gives the same digest.
  const digest = (seed: string) => toBase64Url(sha256(utf8ToBytes(seed)).slice(0, 16))
  return toOccurrence(facts, formatEv1Cursor(facts.position), digest)
}
