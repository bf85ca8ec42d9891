import type { Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import type { Scope } from '../../lib/scopes'

export const MAX_KEYS = 1_000

/** Whether any of its keys that still work has the scope. */
export async function agentHoldsScope(ctx: QueryCtx, agentId: Id<'agents'>, scope: Scope): Promise<boolean> {
  const keys = await ctx.db
    .query('agentKeys')
    .withIndex('by_agent', (q) => q.eq('agentId', agentId))
    .take(MAX_KEYS)
  return keys.some((key) => key.revokedAt === undefined && key.scopes.includes(scope))
}
