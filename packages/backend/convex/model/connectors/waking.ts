import { MESSAGE_EVENT, RUN_EVENT } from '@varlo/protocol/mcp/events'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { SECOND_MS } from '../../lib/durations'
import { isPushing, type Subscription, subscriptionsOf } from './subscriptions'

/** Well above the time that one push may take. */
export const SENDING_LEASE_MS = 30 * SECOND_MS
const MAX_FOLLOWERS = 1_000

/** Starts a sender for each subscription that may want this. One that is at work reads on by itself. */
export async function wakeSubscriptions(
  ctx: MutationCtx,
  news: { alerted: Id<'members'> } | { run: Doc<'runs'> },
): Promise<void> {
  const concerned = 'run' in news ? await followersOf(ctx, news.run) : await listenersOf(ctx, news.alerted)
  for (const subscription of concerned) {
    if (subscription.sendingUntil === undefined) await startSender(ctx, subscription)
  }
}

/** Takes the place of any sender before it. Should it die with the room, `resume` starts the next. */
export async function startSender(ctx: MutationCtx, { _id: subscriptionId, turn: last }: Subscription): Promise<void> {
  const sender = { subscriptionId, turn: last + 1 }
  await ctx.db.patch(subscriptionId, { turn: sender.turn, sendingUntil: Date.now() + SENDING_LEASE_MS })
  await ctx.scheduler.runAfter(0, internal.callbacks.deliver, sender)
  await ctx.scheduler.runAfter(SENDING_LEASE_MS, internal.subscriptionJobs.resume, sender)
}

async function listenersOf(ctx: QueryCtx, memberId: Id<'members'>): Promise<Subscription[]> {
  const all = await subscriptionsOf(ctx, memberId)
  return all.filter((subscription) => subscription.name === MESSAGE_EVENT && isPushing(subscription, Date.now()))
}

async function followersOf(ctx: QueryCtx, { _id: runId, teamId, driver, startedBy, givenTo }: Doc<'runs'>) {
  if (!teamId) return []
  const pushing = await ctx.db
    .query('eventSubscriptions')
    .withIndex('by_team_name', (q) =>
      q.eq('teamId', teamId).eq('name', RUN_EVENT).eq('status', 'active').gt('expiresAt', Date.now()),
    )
    .take(MAX_FOLLOWERS)
  return pushing.filter(
    ({ args, memberId }) => args.runIds?.includes(runId) ?? [driver, startedBy, givenTo].includes(memberId),
  )
}
