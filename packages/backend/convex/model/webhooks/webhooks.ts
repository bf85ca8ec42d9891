import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'

export async function findWebhook(
  ctx: QueryCtx,
  agentId: Id<'agents'> | undefined,
): Promise<Doc<'agentWebhooks'> | null> {
  if (!agentId) return null
  return ctx.db
    .query('agentWebhooks')
    .withIndex('by_agent', (q) => q.eq('agentId', agentId))
    .first()
}
