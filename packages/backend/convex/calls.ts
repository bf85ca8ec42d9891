import { v } from 'convex/values'
import type { Doc } from './_generated/dataModel'
import { memberToken } from './lib/mentionTokens'
import { noteBeat } from './model/calls/beats'
import { isInCall, requireCall } from './model/calls/calls'
import { joinCall, requireOpenJoin, requireOwnJoin } from './model/calls/joining'
import { endJoin } from './model/calls/leaving'
import * as proposals from './model/calls/proposals'
import { showCallsIn, showLiveCalls } from './model/calls/showCalls'
import { vCallMedia } from './model/calls/tables'
import * as transcripts from './model/calls/transcripts'
import { isIn, requireChannel } from './model/channels/access'
import { refuse, requireLimit, teamMutation, teamQuery } from './model/functions'
import { requireMember } from './model/members/members'
import { postMessage } from './model/messages/posting'
import { differs } from './model/rows'

const MAX_LISTED = 30

const callId = v.id('calls')
const participationId = v.id('callJoins')
const proposalId = v.id('callProposals')
const participationHelp = { participationId: 'As calls.join answered it.' }

export const live = teamQuery({
  scope: 'zozu.read',
  description: 'The calls that go on now, and who is in each.',
  args: {},
  handler: (ctx) => showLiveCalls(ctx, ctx.caller.teamId),
})

export const list = teamQuery({
  scope: 'zozu.read',
  description: "A channel's calls, newest first, with the tasks that were proposed from them.",
  args: { channelId: v.id('channels'), limit: v.optional(v.number()) },
  handler: async (ctx, { channelId, limit = MAX_LISTED }) => {
    await requireChannel(ctx, ctx.caller, channelId)
    return showCallsIn(ctx, channelId, requireLimit(limit, MAX_LISTED))
  },
})

export const join = teamMutation({
  scope: 'messages.post',
  description: "Join a channel's call, or start it. Call calls.heartbeat every 20 seconds to stay in it.",
  args: { channelId: v.id('channels'), callId: v.optional(callId) },
  help: { callId: 'Join only this call: when it is over, start none.' },
  handler: (ctx, args) => joinCall(ctx, ctx.caller, args),
})

export const heartbeat = teamMutation({
  scope: 'messages.post',
  description: 'Stay in a call. A minute without this takes you out of it.',
  args: { participationId },
  help: participationHelp,
  handler: async (ctx, args) => noteBeat(ctx, (await requireOpenJoin(ctx, ctx.caller, args.participationId))._id),
})

export const updateMedia = teamMutation({
  scope: 'messages.post',
  description: 'Tell the others in a call that you are muted, show a camera or a screen, or take notes.',
  args: { participationId, ...vCallMedia.partial().fields },
  help: participationHelp,
  handler: async (ctx, { participationId, ...media }) => {
    const join = await requireOpenJoin(ctx, ctx.caller, participationId)
    if (media.takesNotes) requireAgent(ctx.caller)
    if (differs(join, media)) await ctx.db.patch(join._id, media)
  },
})

export const leave = teamMutation({
  scope: 'messages.post',
  description: 'Leave a call. The last one out ends it.',
  args: { participationId },
  help: participationHelp,
  handler: async (ctx, args) => endJoin(ctx, await requireOwnJoin(ctx, ctx.caller, args.participationId)),
})

export const invite = teamMutation({
  scope: 'messages.post',
  description: "Ask an agent to join a call, by a message of yours in the call's channel.",
  args: { callId, memberId: v.id('members') },
  handler: async (ctx, { callId, memberId }) => {
    const { call, channel } = await requireCall(ctx, ctx.caller, callId)
    const agent = await requireMember(ctx, ctx.caller, memberId)
    if (agent.kind !== 'agent') refuse('invalid', 'Only an agent is invited this way. Mention a person instead.')
    if (call.endedAt !== undefined) refuse('conflict', 'That call is over.')
    if (await isInCall(ctx, memberId, callId)) refuse('conflict', `${agent.name} is in the call already.`)
    if (!(await isIn(ctx, agent, channel))) refuse('forbidden', `${agent.name} isn't in this conversation.`)
    const body = `${memberToken(memberId)} please join the call here.`
    await postMessage(ctx, { member: ctx.caller }, channel._id, { body })
  },
})

export const transcript = teamQuery({
  scope: 'zozu.read',
  description: 'What was said in a call, as an agent wrote it down. It is deleted 30 days after the call.',
  args: { callId },
  handler: async (ctx, { callId }) =>
    transcripts.showTranscript(ctx, (await requireCall(ctx, ctx.caller, callId)).call),
})

export const addLines = teamMutation({
  scope: 'messages.post',
  description: 'For an agent in a call: add what was said to its transcript.',
  args: {
    callId,
    lines: v.array(v.object({ memberId: v.id('members'), text: v.string(), at: v.optional(v.number()) })),
  },
  help: { lines: 'Each with who spoke, the words, and when, if not just now.' },
  handler: async (ctx, { callId, lines }) => {
    const { call } = await requireCall(ctx, ctx.caller, callId)
    await transcripts.addLines(ctx, requireAgent(ctx.caller), call, lines)
  },
})

export const addNotes = teamMutation({
  scope: 'messages.post',
  description: 'For an agent that joined a call: post its notes, and propose tasks for people to accept.',
  args: {
    callId,
    body: v.string(),
    tasks: v.optional(
      v.array(
        v.object({ title: v.string(), description: v.optional(v.string()), ownerId: v.optional(v.id('members')) }),
      ),
    ),
  },
  handler: async (ctx, { callId, ...notes }) => {
    const found = await requireCall(ctx, ctx.caller, callId)
    return proposals.addNotes(ctx, requireAgent(ctx.caller), found, notes)
  },
})

export const acceptProposal = teamMutation({
  scope: 'work.manage',
  description: "Make a task of what a call's notes proposed. From a private place it is a private task.",
  args: {
    proposalId,
    projectId: v.optional(v.union(v.id('projects'), v.null())),
    title: v.optional(v.string()),
    ownerId: v.optional(v.id('members')),
  },
  help: { projectId: "null for none. Without it, the project of the call's channel." },
  handler: (ctx, { proposalId, ...changes }) => proposals.acceptProposal(ctx, ctx.caller, proposalId, changes),
})

export const dismissProposal = teamMutation({
  scope: 'work.manage',
  description: "Turn down a task that a call's notes proposed.",
  args: { proposalId },
  handler: (ctx, { proposalId }) => proposals.dismissProposal(ctx, ctx.caller, proposalId),
})

function requireAgent(member: Doc<'members'>): Doc<'members'> {
  return member.kind === 'agent' ? member : refuse('forbidden', 'Only an agent takes notes of a call.')
}
