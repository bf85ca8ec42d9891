import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { findEndpoint } from '../a2a/endpoints'
import { isPushing, subscriptionsOf } from '../connectors/subscriptions'
import { getMember } from '../members/members'
import { findWebhook } from '../webhooks/webhooks'
import { workingGrantsOf } from './heldScopes'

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
  if ((await findEndpoint(ctx, agentId))?.wasReady) return 'a2a'
  if (await findWebhook(ctx, agentId)) return 'webhook'
  const subscriptions = await subscriptionsOf(ctx, memberId)
  if (subscriptions.some((subscription) => isPushing(subscription, Date.now()))) return 'mcp_events'
  const grants = await workingGrantsOf(ctx, agentId)
  return grants.some((grant) => !('hash' in grant) || grant.usedAt !== undefined) ? 'checks_in' : undefined
}
