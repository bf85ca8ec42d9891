/*
 * Creates, renews and drops an agent's event subscriptions. `keepSubscription` matches the wish
 * against the agent's rows, makes room if a new one is needed, and settles the cursor and expiry
 * before it writes. Only then does it start a sender, because that patches the written row, and
 * plan the lapse. Dropping finds its row by the same match of event, arguments and address.
 */
import { stableJson } from '@varlo/protocol/mcp/eventParams'
import { formatEv1Cursor } from '@varlo/protocol/mcp/remoteCursors'
import { internal } from '../../_generated/api'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { DAY_MS, HOUR_MS, SECOND_MS } from '../../lib/durations'
import { updateReach } from '../agents/reach'
import type { AgentCredential } from '../functions/credentials'
import { refuse } from '../functions/refuse'
import { getRow } from '../rows'
import { endSubscription } from './ending'
import { expiredUpTo, type Stream, startOf } from './reading'
import { MAX_SUBSCRIPTIONS, type Subscription, subscriptionsOf } from './subscriptions'
import { startSender } from './waking'

interface Wish {
  url: string
  sealedSecret: string
  cursor?: number
  since?: number
  ttlMs?: number
}

/** The same event, arguments and address renew. Its address must have answered the challenge. */
export async function keepSubscription(ctx: MutationCtx, credential: AgentCredential, stream: Stream, wish: Wish) {
  const { member, key } = credential
  const { url, sealedSecret, ttlMs = HOUR_MS } = wish
  const all = await subscriptionsOf(ctx, member._id)
  const known = all.find((other) => isSameTarget(other, stream, url))
  // Only a new row needs room. A match is patched in place, even when the agent is at the limit.
  if (!known && all.length >= MAX_SUBSCRIPTIONS) await makeRoom(ctx, all)
  // A lapsed row can still be found here. It is used again, but its old cursor doesn't count as it
  // would in a renewal.
  const isRenewal = known !== undefined && known.expiresAt > Date.now()
  // What a renewal names may lag behind what it has been pushed: going back would push all of that again.
  const cursor = isRenewal
    ? Math.max(known.cursor, wish.cursor ?? 0)
    : (wish.cursor ?? (await startOf(ctx, member, stream, wish.since)))
  // The lifetime is held between a second and a day: a `ttlMs` of 0 gives one second, and three
  // days give one.
  const expiresAt = Date.now() + Math.round(Math.min(Math.max(ttlMs, SECOND_MS), DAY_MS))
  const terms = { madeWith: key._id, sealedSecret, cursor, expiresAt, status: 'active' } as const
  // An active renewal keeps its failure count and its sender, which goes on with its current
  // `turn`. A suspended or lapsed row is cleared of both and gets a new sender.
  const goesOn = isRenewal && known.status === 'active'
  const afresh = { consecutiveFailures: 0, failingSince: undefined, lastError: undefined, sendingUntil: undefined }
  if (known) await ctx.db.patch(known._id, { ...terms, ...(!goesOn && afresh) })
  const subscriptionId =
    known?._id ??
    (await ctx.db.insert('eventSubscriptions', {
      ...ownerOf(member),
      ...stream,
      ...terms,
      argsKey: stableJson(stream.args),
      url,
      consecutiveFailures: 0,
      turn: 0,
    }))
  // Read back after the write, because `startSender` counts on from the row's `turn` and the
  // answer reports the row's health.
  const subscription = await getRow(ctx, subscriptionId)
  if (!goesOn) await startSender(ctx, subscription)
  await updateReach(ctx, member._id)
  // Each renewal plans another lapse. Jobs from earlier ones do no harm, as `lapseIfDue` returns
  // while `expiresAt` is still ahead.
  await ctx.scheduler.runAt(expiresAt, internal.subscriptionJobs.lapse, { subscriptionId })
  return {
    id: subscriptionId,
    refreshBefore: isoTime(expiresAt),
    cursor: formatEv1Cursor(cursor),
    truncated: cursor < (await expiredUpTo(ctx, member, stream)),
    deliveryStatus: deliveryStatusOf(subscription),
  }
}

/** False when there was none. */
export async function dropSubscription(ctx: MutationCtx, agent: Doc<'members'>, stream: Stream, url: string) {
  const known = await findSubscription(ctx, agent, stream, url)
  // Without a reason, `endSubscription` sends no notice to the subscriber, who asked for this.
  if (known) await endSubscription(ctx, known)
  return known !== undefined
}

async function findSubscription(ctx: QueryCtx, agent: Doc<'members'>, stream: Stream, url: string) {
  return (await subscriptionsOf(ctx, agent._id)).find((other) => isSameTarget(other, stream, url))
}

function isSameTarget(subscription: Subscription, { name, args }: Stream, url: string): boolean {
  // The arguments are compared as text, so both sides must have gone through `stableJson`.
  return subscription.name === name && subscription.argsKey === stableJson(args) && subscription.url === url
}

/** A subscriber that was killed leaves its row behind, and must not be shut out by its own remains. */
async function makeRoom(ctx: MutationCtx, all: Subscription[]): Promise<void> {
  // The list runs from newest to oldest, so `findLast` gives up the oldest row that has lapsed or
  // is failing. Healthy ones are never pushed out.
  const spare = all.findLast(({ expiresAt, consecutiveFailures }) => expiresAt <= Date.now() || consecutiveFailures > 0)
  if (!spare) refuse('conflict', `An agent can have at most ${MAX_SUBSCRIPTIONS} subscriptions. Unsubscribe one first.`)
  await endSubscription(ctx, spare, 'A newer subscription took its place.')
}

function ownerOf({ _id: memberId, teamId, agentId }: Doc<'members'>) {
  // Runs only for a new row, so this is where a member without an agent is refused.
  return { teamId, memberId, agentId: agentId ?? refuse('forbidden', 'Only an agent can subscribe.') }
}

function deliveryStatusOf({ status, lastDeliveryAt, lastError, failingSince }: Subscription) {
  return {
    active: status === 'active',
    lastDeliveryAt: lastDeliveryAt === undefined ? null : isoTime(lastDeliveryAt),
    lastError: lastError ?? null,
    failedSince: failingSince === undefined ? undefined : isoTime(failingSince),
  }
}

function isoTime(at: number): string {
  return new Date(at).toISOString()
}
