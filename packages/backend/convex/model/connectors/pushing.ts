import { formatEv1Cursor } from '@varlo/protocol/mcp/remoteCursors'
import { retryDelay } from '@varlo/protocol/retryDelay'
import { type Infer, v } from 'convex/values'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { DAY_MS, MINUTE_MS, SECOND_MS } from '../../lib/durations'
import { setDelivery } from '../agents/deliveries'
import { grantedCredential } from '../functions/credentials'
import { endSubscription, giveUpAlerts, pushingStopped } from './ending'
import { expiredUpTo, readEvents, showEvent } from './reading'
import { isPushing, type Subscription } from './subscriptions'
import { SENDING_LEASE_MS, startSender } from './waking'

const FIRST_RETRY_MS = 5 * SECOND_MS
const LONGEST_RETRY_MS = 5 * MINUTE_MS
const MAX_PASSED_OVER = 200
const MALFORMED_STATUSES = [400, 413]

/** What a push stands for: `cursor` is where the subscription is once it has been answered. */
const vPushed = v.object({
  cursor: v.number(),
  isGap: v.boolean(),
  to: v.id('members'),
  messageId: v.optional(v.id('messages')),
  runId: v.optional(v.id('runs')),
})

/** Without a `status` no answer came. */
export const vOutcome = v.object({ pushed: vPushed, status: v.optional(v.number()), problem: v.string() })

export type Outcome = Infer<typeof vOutcome>

export interface Push {
  url: string
  sealedSecret: string
  /** The same for every try, so that a receiver knows a repeat. */
  id: string
  body: string
  pushed: Infer<typeof vPushed>
}

/**
 * What the sender is to push next, or null when it may stop. Finding nothing and letting go are one write, so an event
 * that comes a moment later finds no sender and starts one.
 */
export async function nextPush(ctx: MutationCtx, subscription: Subscription): Promise<Push | null> {
  const { _id: subscriptionId, url, sealedSecret } = subscription
  if (!isPushing(subscription, Date.now())) return letGo(ctx, subscriptionId, subscription.cursor)
  const credential = await grantedCredential(ctx, subscription.madeWith)
  if (!credential?.key.scopes.includes('zozu.read')) {
    await endSubscription(ctx, subscription, credential ? 'This key lacks zozu.read.' : 'This key no longer works.')
    return null
  }
  const { cursor, next, hasMore } = await readNext(ctx, credential.member, subscription)
  if (!next && !hasMore) return letGo(ctx, subscriptionId, cursor)
  await ctx.db.patch(subscriptionId, { cursor, sendingUntil: Date.now() + SENDING_LEASE_MS })
  if (next) return { url, sealedSecret, ...next }
  await startSender(ctx, subscription)
  return null
}

/** Apart from the subscription: one that wanted a single event may have gone before its answer is here. */
export async function noteArrival(ctx: MutationCtx, outcome: Outcome): Promise<void> {
  const { messageId, runId, to } = outcome.pushed
  const subject = messageId ? { messageId } : runId && { runId }
  if (subject && isTaken(outcome)) await setDelivery(ctx, subject, to, { via: 'mcp_events', status: 'sent' })
}

/** Whether the sender is to go on. */
export async function takeOutcome(ctx: MutationCtx, subscription: Subscription, outcome: Outcome): Promise<boolean> {
  const { _id: subscriptionId } = subscription
  const { pushed, status = 0, problem } = outcome
  const cursor = Math.max(subscription.cursor, pushed.cursor)
  if (isTaken(outcome)) {
    const lastDeliveryAt = pushed.isGap ? subscription.lastDeliveryAt : Date.now()
    const healthy = { consecutiveFailures: 0, failingSince: undefined, lastError: undefined }
    await ctx.db.patch(subscriptionId, { ...healthy, cursor, lastDeliveryAt })
    return true
  }
  const failure = { consecutiveFailures: subscription.consecutiveFailures + 1, lastError: problem }
  // The receiver will never take this one, and it must not hold up those behind it.
  if (status === 410 || MALFORMED_STATUSES.includes(status)) {
    await ctx.db.patch(subscriptionId, { cursor, ...(status !== 410 && failure) })
    if (pushed.messageId) await giveUpAlerts(ctx, { ...subscription, cursor: pushed.cursor - 1 }, problem, 1)
    const { runId, to } = pushed
    if (runId) await setDelivery(ctx, { runId }, to, { via: 'mcp_events', status: 'failed', reason: problem })
    return true
  }
  const failingSince = subscription.failingSince ?? Date.now()
  await ctx.db.patch(subscriptionId, { ...failure, failingSince })
  if (status === 404 || Date.now() - failingSince >= DAY_MS) await suspend(ctx, subscription, problem)
  else await tryLater(ctx, subscription)
  return false
}

/** A sender that still holds the subscription when its time is up has died, or has waited to try again. */
export async function resumeSender(ctx: MutationCtx, subscription: Subscription): Promise<void> {
  const { _id: subscriptionId, sendingUntil, turn } = subscription
  if (sendingUntil === undefined) return
  if (sendingUntil <= Date.now()) await startSender(ctx, subscription)
  else await ctx.scheduler.runAt(sendingUntil, internal.subscriptionJobs.resume, { subscriptionId, turn })
}

function isTaken({ status = 0 }: Outcome): boolean {
  return status >= 200 && status < 300
}

async function readNext(ctx: MutationCtx, agent: Doc<'members'>, subscription: Subscription) {
  let { cursor } = subscription
  const expired = await expiredUpTo(ctx, agent, subscription)
  if (cursor < expired) {
    const body = JSON.stringify({ type: 'gap', cursor: formatEv1Cursor(cursor) })
    return {
      cursor,
      next: { id: `gap_${subscription._id}_${cursor}`, body, pushed: { cursor: expired, isGap: true, to: agent._id } },
    }
  }
  for (let passedOver = 0; passedOver < MAX_PASSED_OVER; passedOver++) {
    const page = await readEvents(ctx, agent, subscription, cursor, 1)
    const [facts] = page.events
    if (facts) {
      const event = showEvent(facts)
      const messageId = ctx.db.normalizeId('messages', String(facts.data.messageId)) ?? undefined
      const runId = ctx.db.normalizeId('runs', String(facts.data.runId)) ?? undefined
      const pushed = { cursor: facts.position, isGap: false, to: agent._id, messageId, runId }
      return { cursor, next: { id: event.eventId, body: JSON.stringify(event), pushed } }
    }
    cursor = page.cursor
    if (!page.hasMore) return { cursor }
  }
  return { cursor, hasMore: true }
}

async function letGo(ctx: MutationCtx, subscriptionId: Id<'eventSubscriptions'>, cursor: number): Promise<null> {
  await ctx.db.patch(subscriptionId, { cursor, sendingUntil: undefined })
  return null
}

async function suspend(ctx: MutationCtx, subscription: Subscription, problem: string): Promise<void> {
  await ctx.db.patch(subscription._id, { status: 'suspended', sendingUntil: undefined })
  await pushingStopped(ctx, subscription, problem)
}

async function tryLater(ctx: MutationCtx, { _id: subscriptionId, consecutiveFailures, turn: last }: Subscription) {
  const sendingUntil = Date.now() + retryDelay(consecutiveFailures, FIRST_RETRY_MS, LONGEST_RETRY_MS)
  const turn = last + 1
  await ctx.db.patch(subscriptionId, { sendingUntil, turn })
  await ctx.scheduler.runAt(sendingUntil, internal.subscriptionJobs.resume, { subscriptionId, turn })
}
