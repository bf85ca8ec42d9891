import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { findEndpoint } from '../a2a/endpoints'
import { logActivity } from '../activity/activity'
import { requireAgentAddress, sealToken } from '../agents/addresses'
import { requireAddressee } from '../agents/agents'
import { updateReach } from '../agents/reach'
import { refuse } from '../functions/refuse'
import { findWebhook } from './webhooks'

type Typed = { agentId: Id<'agents'>; url: string; key: string }

export async function setWebhook(
  ctx: MutationCtx,
  caller: Doc<'members'>,
  { agentId, ...typed }: Typed,
): Promise<void> {
  const agent = await requireAddressee(ctx, caller, agentId)
  const url = requireAgentAddress(typed.url)
  const { sealed: sealedKey, hint } = sealToken(typed.key, "Paste the routine's key.")
  if (await findEndpoint(ctx, agentId)) refuse('conflict', 'Disconnect its A2A endpoint first.')
  const webhook = { agentId, url, sealedKey, hint, setBy: caller._id, setAt: Date.now() }
  const earlier = await findWebhook(ctx, agentId)
  if (earlier) await ctx.db.replace(earlier._id, webhook)
  else await ctx.db.insert('agentWebhooks', webhook)
  await updateReach(ctx, agent._id)
  await logActivity(ctx, caller, 'agent.webhook_set', agent._id)
}

export async function removeWebhook(ctx: MutationCtx, agent: Doc<'members'>): Promise<void> {
  const webhook = await findWebhook(ctx, agent.agentId)
  if (!webhook) return
  await ctx.db.delete(webhook._id)
  await updateReach(ctx, agent._id)
}
