import { v } from 'convex/values'
import { disconnectEndpoint } from './model/a2a/ending'
import {
  type A2aEndpointRecord,
  findEndpoint,
  type ListedEndpoint,
  listEndpoints,
  showEndpoint,
} from './model/a2a/endpoints'
import {
  beginCheck,
  changeAddress,
  connectEndpoint,
  readCardAnew,
  requireManagedEndpoint,
  setToken,
} from './model/a2a/managing'
import { vCredential, vSendWork } from './model/a2a/tables'
import { logActivity } from './model/activity/activity'
import { requireAgentAddress } from './model/agents/addresses'
import { requireAddressee, requireAgent } from './model/agents/agents'
import { refuse, requireLimit, teamMutation, teamQuery } from './model/functions'
import { getMember } from './model/members/members'
import { getRow, takeFitting } from './model/rows'
import { showWholeRuns, type WholeRun } from './model/runs/showWholeRun'
import { openViewer } from './model/runs/viewer'

const LISTED_RUNS_BYTES = 2_000_000

const agentId = v.id('agents')

export const get = teamQuery({
  scope: 'zozu.read',
  description: "An agent's A2A endpoint with what its Agent Card says; null without one. Never its token.",
  args: { agentId },
  handler: async (ctx, { agentId }): Promise<A2aEndpointRecord | null> => {
    await requireAgent(ctx, ctx.caller, agentId)
    const endpoint = await findEndpoint(ctx, agentId)
    return endpoint && showEndpoint(ctx, endpoint)
  },
})

export const list = teamQuery({
  scope: 'zozu.read',
  description: "The team's A2A endpoints, and whether their cards could be read.",
  args: {},
  handler: (ctx): Promise<ListedEndpoint[]> => listEndpoints(ctx, ctx.caller.teamId),
})

export const runs = teamQuery({
  scope: 'zozu.read',
  description: "The runs that were sent to an agent over A2A, newest first, each with its own title or its task's.",
  args: { agentId, limit: v.optional(v.number()) },
  help: { limit: 'From 1 to 100; 20 when left out.' },
  handler: async (ctx, { agentId, limit = 20 }): Promise<WholeRun[]> => {
    await requireAgent(ctx, ctx.caller, agentId)
    const newestFirst = ctx.db
      .query('a2aRuns')
      .withIndex('by_agent', (q) => q.eq('agentId', agentId))
      .order('desc')
    const rows = await takeFitting(newestFirst, requireLimit(limit, 100), LISTED_RUNS_BYTES)
    const sent = await Promise.all(rows.map(({ runId }) => getRow(ctx, runId)))
    const shown = await showWholeRuns(ctx, openViewer(ctx, ctx.caller), sent)
    const titleOf = async ({ title, taskId }: WholeRun) => title ?? (taskId && (await getRow(ctx, taskId)).title)
    return Promise.all(shown.map(async (run) => ({ ...run, title: await titleOf(run) })))
  },
})

export const connect = teamMutation({
  scope: 'team.admin',
  description: "Give an agent of yours an A2A endpoint. The room then reads the gateway's Agent Card.",
  args: { agentId, cardUrl: v.string(), credential: v.optional(vCredential) },
  help: { cardUrl: 'The https address of the gateway, or of its card.' },
  handler: (ctx, wanted): Promise<void> => connectEndpoint(ctx, ctx.caller, wanted),
})

export const update = teamMutation({
  scope: 'team.admin',
  description: "Change an endpoint's address, or who may send its agent work.",
  args: { agentId, cardUrl: v.optional(v.string()), sendWork: v.optional(vSendWork) },
  help: { cardUrl: 'On another host, its token must be set again.', sendWork: 'accountable: only whoever added it.' },
  handler: async (ctx, { agentId, cardUrl, sendWork }): Promise<void> => {
    const endpoint = await requireManagedEndpoint(ctx, ctx.caller, agentId)
    if (cardUrl === undefined && !sendWork) refuse('invalid', 'Pass cardUrl or sendWork.')
    if (cardUrl !== undefined) {
      const agent = await requireAddressee(ctx, ctx.caller, agentId)
      await changeAddress(ctx, endpoint, requireAgentAddress(cardUrl))
      await logActivity(ctx, ctx.caller, 'agent.endpoint_set', agent._id)
    }
    if (sendWork) await ctx.db.patch(endpoint._id, { sendWork })
  },
})

export const recheck = teamMutation({
  scope: 'team.admin',
  description: "Read an endpoint's Agent Card again.",
  args: { agentId },
  handler: async (ctx, { agentId }): Promise<void> =>
    readCardAnew(ctx, await requireManagedEndpoint(ctx, ctx.caller, agentId)),
})

export const checkConnection = teamMutation({
  scope: 'team.admin',
  description: "Test an endpoint's token and A2A version, without sending it work.",
  args: { agentId },
  handler: async (ctx, { agentId }): Promise<void> =>
    beginCheck(ctx, ctx.caller, await requireManagedEndpoint(ctx, ctx.caller, agentId)),
})

export const setCredential = teamMutation({
  scope: 'team.admin',
  description: 'Add or replace the token that the room sends to an endpoint.',
  args: { agentId, credential: vCredential },
  handler: async (ctx, { agentId, credential }): Promise<void> => {
    await requireAddressee(ctx, ctx.caller, agentId)
    await setToken(ctx, ctx.caller, await requireManagedEndpoint(ctx, ctx.caller, agentId), credential)
  },
})

export const clearCredential = teamMutation({
  scope: 'team.admin',
  description: "Delete an endpoint's token.",
  args: { agentId },
  handler: async (ctx, { agentId }): Promise<void> => {
    const endpoint = await requireManagedEndpoint(ctx, ctx.caller, agentId)
    await ctx.db.patch(endpoint._id, { credential: undefined, connection: undefined })
  },
})

export const disconnect = teamMutation({
  scope: 'team.admin',
  description: "Remove an agent's A2A endpoint. Its runs are no longer followed.",
  args: { agentId },
  handler: async (ctx, { agentId }): Promise<void> => {
    const { memberId } = await requireManagedEndpoint(ctx, ctx.caller, agentId)
    await disconnectEndpoint(ctx, await getMember(ctx, memberId))
    await logActivity(ctx, ctx.caller, 'agent.endpoint_removed', memberId)
  },
})
