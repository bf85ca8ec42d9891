import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { isPushing, subscriptionsOf } from '../connectors/subscriptions'
import { getMember } from '../members/members'

export const MAX_KEYS = 1_000

/** Call it whenever one of the ways to an agent has opened or closed. */
export async function updateReach(ctx: MutationCtx, memberId: Id<'members'>): Promise<void> {
  const { agentId, reach: before } = await getMember(ctx, memberId)
  const reach = agentId && (await bestReach(ctx, memberId, agentId))
  if (reach !== before) await ctx.db.patch(memberId, { reach })
}

async function bestReach(
  ctx: QueryCtx,
  memberId: Id<'members'>,
  agentId: Id<'agents'>,
): Promise<Doc<'members'>['reach']> {
  const subscriptions = await subscriptionsOf(ctx, memberId)
  if (subscriptions.some((subscription) => isPushing(subscription, Date.now()))) return 'mcp_events'
  return (await hasWorkingKey(ctx, agentId)) || (await hasWorkingConnector(ctx, agentId)) ? 'checks_in' : undefined
}

async function hasWorkingKey(ctx: QueryCtx, agentId: Id<'agents'>): Promise<boolean> {
  const keys = await ctx.db
    .query('agentKeys')
    .withIndex('by_agent', (q) => q.eq('agentId', agentId))
    .take(MAX_KEYS)
  return keys.some(({ revokedAt }) => revokedAt === undefined)
}

async function hasWorkingConnector(ctx: QueryCtx, agentId: Id<'agents'>): Promise<boolean> {
  const connector = await ctx.db
    .query('connectors')
    .withIndex('by_agent', (q) => q.eq('agentId', agentId))
    .first()
  return connector?.status === 'approved' && connector.removedAt === undefined
}
