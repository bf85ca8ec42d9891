import { oneOf } from '@varlo/protocol/shapes'
import { v } from 'convex/values'
import { internalMutation } from './_generated/server'
import { decideProposal } from './model/a2a/answers'
import { stopFollowingAll } from './model/a2a/ending'
import { findEndpoint } from './model/a2a/endpoints'
import { pollGateway, takeLateReply, takePollAnswer, takeSendAnswer } from './model/a2a/following'
import { keepCard, noteVersion } from './model/a2a/managing'
import { findA2aRun, followedRunsOf } from './model/a2a/records'
import { sendNext } from './model/a2a/sending'
import { takeCancelAnswer } from './model/a2a/stopping'
import { vAnswer, vCardReading, vVersion } from './model/a2a/tables'

// Each of these may come late or second, so it first looks whether it is still waited for.

const endpointId = v.id('a2aEndpoints')
const runId = v.id('runs')
const turn = v.number()
const speaks = v.optional(vVersion)

export const takeCard = internalMutation({
  args: { endpointId, reading: v.number(), outcome: v.union(vCardReading, v.string()) },
  handler: async (ctx, { endpointId, reading, outcome }): Promise<void> => {
    const endpoint = await ctx.db.get(endpointId)
    if (endpoint?.reading !== reading || endpoint.status !== 'checking') return
    await keepCard(ctx, endpoint, outcome)
    for (const row of await followedRunsOf(ctx, endpoint.agentId)) await sendNext(ctx, row._id)
  },
})

export const takeCheck = internalMutation({
  args: { endpointId, at: v.number(), status: oneOf('failed', 'passed'), summary: v.string(), speaks },
  handler: async (ctx, { endpointId, at, status, summary, speaks }): Promise<void> => {
    const endpoint = await ctx.db.get(endpointId)
    if (endpoint?.connection?.at !== at || endpoint.connection.status !== 'checking') return
    await ctx.db.patch(endpointId, { connection: { ...endpoint.connection, status, summary } })
    await noteVersion(ctx, endpoint, speaks)
  },
})

export const takeSend = internalMutation({
  args: { sentId: v.id('a2aMessages'), runId, turn, answer: vAnswer, speaks, cameLate: v.optional(v.boolean()) },
  handler: async (ctx, { sentId, runId, turn, answer, speaks, cameLate }): Promise<void> => {
    const row = await findA2aRun(ctx, runId)
    const sent = await ctx.db.get(sentId)
    if (!row?.following || row.turn !== turn || sent?.status !== 'sending') return
    await noteVersion(ctx, await findEndpoint(ctx, row.agentId), speaks)
    if (cameLate && answer.kind === 'report') await takeLateReply(ctx, row, sent, answer.report)
    else await takeSendAnswer(ctx, row, sent, answer)
  },
})

export const poll = internalMutation({
  args: { runId, turn, stepMs: v.number(), dueAt: v.optional(v.number()) },
  handler: async (ctx, { runId, turn, stepMs, dueAt }): Promise<void> => {
    const row = await findA2aRun(ctx, runId)
    if (row?.following && row.turn === turn) await pollGateway(ctx, row, stepMs, dueAt)
  },
})

export const takePoll = internalMutation({
  args: { runId, turn, askedAt: v.number(), answer: vAnswer },
  handler: async (ctx, { runId, turn, askedAt, answer }): Promise<void> => {
    const row = await findA2aRun(ctx, runId)
    if (!row?.following || row.turn !== turn || askedAt < (row.statusAt ?? 0)) return
    await takePollAnswer(ctx, row, answer, askedAt)
  },
})

export const takeCancel = internalMutation({
  args: { runId, at: v.number(), answer: vAnswer },
  handler: async (ctx, { runId, at, answer }): Promise<void> => {
    const row = await findA2aRun(ctx, runId)
    if (row?.cancel?.at === at && row.cancel.status === 'pending') await takeCancelAnswer(ctx, row, row.cancel, answer)
  },
})

export const stopRest = internalMutation({
  args: { agentId: v.id('agents'), failReason: v.string(), before: v.number() },
  handler: (ctx, { agentId, failReason, before }): Promise<void> => stopFollowingAll(ctx, agentId, failReason, before),
})

export const acceptProposal = internalMutation({
  args: { runId },
  handler: (ctx, { runId }): Promise<void> => decideProposal(ctx, runId, { open: true }),
})
