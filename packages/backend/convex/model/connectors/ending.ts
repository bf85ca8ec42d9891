import { MESSAGE_EVENT } from '@varlo/protocol/mcp/events'
import { internal } from '../../_generated/api'
import type { Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { givenRunsOnTheirWay, setDelivery } from '../agents/deliveries'
import { updateReach } from '../agents/reach'
import { type Subscription, subscriptionsFollowing, subscriptionsOf, subscriptionsOwing } from './subscriptions'

const MAX_GIVEN_UP = 200

/** With `why`, the subscriber is told so. */
export async function endSubscription(ctx: MutationCtx, subscription: Subscription, why?: string): Promise<void> {
  const { _id: subscriptionId, url, sealedSecret, expiresAt } = subscription
  await ctx.db.delete(subscriptionId)
  await pushingStopped(ctx, subscription, 'The subscription ended')
  if (why === undefined || expiresAt <= Date.now()) return
  await ctx.scheduler.runAfter(0, internal.callbacks.terminate, { subscriptionId, url, sealedSecret, why })
}

/** Those of an agent that were made with one key or connector, or else all. */
export async function endSubscriptionsOf(
  ctx: MutationCtx,
  memberId: Id<'members'>,
  why: string,
  madeWith?: Subscription['madeWith'],
): Promise<void> {
  for (const subscription of await subscriptionsOf(ctx, memberId)) {
    if (!madeWith || subscription.madeWith === madeWith) await endSubscription(ctx, subscription, why)
  }
}

/** A lapsed row stays for a day, so that people can see what became of it. */
export async function lapseIfDue(ctx: MutationCtx, subscription: Subscription): Promise<void> {
  const { _id: subscriptionId, expiresAt } = subscription
  if (expiresAt > Date.now()) return
  if (expiresAt + DAY_MS <= Date.now()) return ctx.db.delete(subscriptionId)
  await pushingStopped(ctx, subscription, 'The subscription expired')
  await ctx.scheduler.runAt(expiresAt + DAY_MS, internal.subscriptionJobs.lapse, { subscriptionId })
}

/** Call it once the row no longer counts as pushing. */
export async function pushingStopped(ctx: MutationCtx, subscription: Subscription, reason: string): Promise<void> {
  await updateReach(ctx, subscription.memberId)
  await giveUpAlerts(ctx, subscription, reason, MAX_GIVEN_UP)
  await giveUpRuns(ctx, subscription.memberId, reason)
}

/** The first alerts past its cursor won't come through it. Their writers learn so, unless another may yet take them. */
export async function giveUpAlerts(ctx: MutationCtx, subscription: Subscription, reason: string, count: number) {
  const { name, memberId, cursor } = subscription
  if (name !== MESSAGE_EVENT) return
  const alerts = await ctx.db
    .query('alerts')
    .withIndex('by_member_seq', (q) => q.eq('memberId', memberId).gt('seq', cursor))
    .take(count)
  const others = await subscriptionsOf(ctx, memberId)
  for (const alert of alerts) {
    if (subscriptionsOwing(others, alert).length > 0) continue
    await setDelivery(ctx, { messageId: alert.messageId }, memberId, { via: 'mcp_events', status: 'failed', reason })
  }
}

async function giveUpRuns(ctx: MutationCtx, memberId: Id<'members'>, reason: string): Promise<void> {
  const others = await subscriptionsOf(ctx, memberId)
  for (const { runId } of await givenRunsOnTheirWay(ctx, memberId)) {
    if (subscriptionsFollowing(others, runId).length > 0) continue
    await setDelivery(ctx, { runId }, memberId, { via: 'mcp_events', status: 'failed', reason })
  }
}
