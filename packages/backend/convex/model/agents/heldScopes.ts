import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import type { Scope } from '../../lib/scopes'

export const MAX_KEYS = 1_000

/** Whether any of its keys that still work, or its connector, has the scope. */
export async function agentHoldsScope(ctx: QueryCtx, agentId: Id<'agents'>, scope: Scope): Promise<boolean> {
  return (await workingGrantsOf(ctx, agentId)).some(({ scopes }) => scopes?.includes(scope))
}

export async function workingGrantsOf(
  ctx: QueryCtx,
  agentId: Id<'agents'>,
): Promise<Doc<'agentKeys' | 'connectors'>[]> {
  const keys = await ctx.db
    .query('agentKeys')
    .withIndex('by_agent', (q) => q.eq('agentId', agentId))
    .take(MAX_KEYS)
  const connectors = await ctx.db
    .query('connectors')
    .withIndex('by_agent', (q) => q.eq('agentId', agentId))
    .take(1)
  return [
    ...keys.filter(({ revokedAt }) => revokedAt === undefined),
    ...connectors.filter(({ status, removedAt }) => status === 'approved' && removedAt === undefined),
  ]
}
