/*
 * Reads an agent's subscriptions and decides which of them still count. `subscriptionsOwing` and
 * `subscriptionsFollowing` filter a list that the caller has read, so one read can serve many
 * alerts or runs.
 */
import { MESSAGE_EVENT, RUN_EVENT } from '@varlo/protocol/mcp/events'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'

/**
 * Both the limit on rows and the size of a read: raising it makes each `subscriptionsOf` read
 * more.
 */
export const MAX_SUBSCRIPTIONS = 50

export type Subscription = Doc<'eventSubscriptions'>

/** Newest first, lapsed ones included. */
export function subscriptionsOf(ctx: QueryCtx, memberId: Id<'members'>): Promise<Subscription[]> {
  return ctx.db
    .query('eventSubscriptions')
    .withIndex('by_member', (q) => q.eq('memberId', memberId))
    .order('desc')
    .take(MAX_SUBSCRIPTIONS)
}

export function isPushing({ status, expiresAt }: Subscription, now: number): boolean {
  // At exactly `expiresAt` it has already stopped, in line with the lapse check.
  return status === 'active' && expiresAt > now
}

/** Those that have still to push this alert. */
export function subscriptionsOwing(subscriptions: Subscription[], { channelId, seq }: Doc<'alerts'>): Subscription[] {
  return subscriptions.filter((subscription) => {
    const { name, args, cursor } = subscription
    // Without a `channelId` the alert's channel is compared with itself, so every channel matches.
    const wantsIt = name === MESSAGE_EVENT && (args.channelId ?? channelId) === channelId
    return wantsIt && cursor < seq && isPushing(subscription, Date.now())
  })
}

/** Those that push the changes of a run that was given to their agent. */
export function subscriptionsFollowing(subscriptions: Subscription[], runId: Id<'runs'>): Subscription[] {
  return subscriptions.filter((subscription) => {
    const { name, args } = subscription
    // No `runIds` means all runs, but an empty list matches none.
    return name === RUN_EVENT && (args.runIds?.includes(runId) ?? true) && isPushing(subscription, Date.now())
  })
}
