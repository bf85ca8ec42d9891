/*
 * Turns a subscription row into what a member may see of it: its health, the host it pushes to and
 * what it is limited to. `scopeOf` checks the channel or run against the rights of the member who
 * looks, and puts a private marker in place of what they may not see.
 */
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { readableChannel } from '../channels/access'
import { nameFor } from '../channels/listing'
import { isPrivateTo, maySeeRun } from '../runs/rights'
import { openViewer } from '../runs/viewer'
import type { Subscription } from './subscriptions'

interface SubscriptionScope {
  channelName?: string
  isDirect?: boolean
  privateChannel?: true
  runId?: Id<'runs'>
  privateRun?: true
}

type Health = 'name' | 'status' | 'expiresAt' | 'consecutiveFailures' | 'lastError' | 'lastDeliveryAt'

export interface McpEventsSubscription extends Pick<Subscription, Health>, SubscriptionScope {
  subscriptionId: Id<'eventSubscriptions'>
  /** The rest of the address may hold a secret. */
  host: string
}

export async function showSubscription(
  ctx: QueryCtx,
  member: Doc<'members'>,
  subscription: Subscription,
): Promise<McpEventsSubscription> {
  const { _id: subscriptionId, name, status, expiresAt, consecutiveFailures, lastError, lastDeliveryAt } = subscription
  const health = { status, expiresAt, consecutiveFailures, lastError, lastDeliveryAt }
  // `host` includes a port if there is one, but no path, query or credentials.
  const host = new URL(subscription.url).host
  return { subscriptionId, name, ...health, host, ...(await scopeOf(ctx, member, subscription)) }
}

async function scopeOf(ctx: QueryCtx, member: Doc<'members'>, { args }: Subscription): Promise<SubscriptionScope> {
  const viewer = openViewer(ctx, member)
  if (args.channelId) {
    const channel = await readableChannel(ctx, member, args.channelId)
    // A channel this member can't read gives only the marker, without its name or kind.
    if (!channel) return { privateChannel: true }
    return { channelName: await nameFor(ctx, member, channel, viewer.memberRef), isDirect: channel.kind === 'direct' }
  }
  const [runId, ...others] = args.runIds ?? []
  // Only a single run is named. No run ids, or several of them, give an empty scope.
  if (!runId || others.length > 0) return {}
  const run = await ctx.db.get(runId)
  // A run that is gone looks the same as one the member may not see.
  return run && maySeeRun(member, run) && !(await isPrivateTo(viewer, run)) ? { runId } : { privateRun: true }
}
