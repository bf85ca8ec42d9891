import { oneOf } from '@varlo/protocol/shapes'
import { v } from 'convex/values'
import type { Id } from './_generated/dataModel'
import { SCOPE_IDS } from './lib/scopes'
import { requireAgent, requireManagedAgent } from './model/agents/agents'
import { approveConnector, type Connector, listConnectors, removeConnector } from './model/connectors/connectors'
import { endSubscription } from './model/connectors/ending'
import { type McpEventsSubscription, showSubscription } from './model/connectors/showSubscription'
import { subscriptionsOf } from './model/connectors/subscriptions'
import { accountMutation, accountQuery, refuse, teamMutation, teamQuery } from './model/functions'

const agentId = v.id('agents')
const connectorId = v.id('connectors')

export const list = accountQuery({
  description: "The hosted assistants that you signed in at the room's MCP address, newest first.",
  args: {},
  handler: (ctx): Promise<Connector[]> => listConnectors(ctx, ctx.person._id),
})

export const approve = teamMutation({
  scope: 'people.invite',
  only: 'people',
  description: 'Add a hosted assistant of yours that waits for approval to the team, as an agent with these scopes.',
  args: { connectorId, name: v.string(), scopes: v.array(oneOf(...SCOPE_IDS)) },
  help: { name: 'At most 24 characters.' },
  handler: (ctx, approval): Promise<Id<'agents'>> => approveConnector(ctx, ctx.caller, approval),
})

export const remove = accountMutation({
  description: 'Decline, disconnect or clear a hosted assistant of yours. Its agent stays a member.',
  args: { connectorId },
  handler: (ctx, { connectorId }): Promise<void> => removeConnector(ctx, ctx.person._id, connectorId),
})

export const subscriptions = teamQuery({
  scope: 'zozu.read',
  description: 'The events that an agent has pushed to a webhook of its own, and how their delivery goes.',
  args: { agentId },
  handler: async (ctx, { agentId }): Promise<McpEventsSubscription[]> => {
    const agent = await requireAgent(ctx, ctx.caller, agentId)
    return Promise.all((await subscriptionsOf(ctx, agent._id)).map((row) => showSubscription(ctx, ctx.caller, row)))
  },
})

export const revokeSubscription = teamMutation({
  scope: 'team.admin',
  description: "Stop pushing events to one of an agent's webhooks. For whoever added the agent, and for admins.",
  args: { agentId, subscriptionId: v.id('eventSubscriptions') },
  handler: async (ctx, { agentId, subscriptionId }): Promise<void> => {
    await requireManagedAgent(ctx, ctx.caller, agentId)
    const subscription = await ctx.db.get(subscriptionId)
    if (subscription?.agentId !== agentId) refuse('not_found', "There's no such subscription.")
    await endSubscription(ctx, subscription, `${ctx.caller.name} revoked this subscription.`)
  },
})
