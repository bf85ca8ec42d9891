import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuseNotFound, requireChannel } from '../channels/access'
import { withinTeamLimit } from '../channels/callQuality'
import { noteDirectUse } from '../channels/directList'
import type { CallQuality } from '../channels/tables'
import { refuse } from '../functions/refuse'
import { getRow } from '../rows'
import { MAX_SILENCE_MS, noteBeat } from './beats'
import { callService, identityOf, joinToken } from './callService'
import { liveCallIn, MAX_OPEN_JOINS, openJoins, requireCall } from './calls'

const MAX_JOINS_OF_ONE_MEMBER = 10

const NOT_SET_UP = "Calls aren't set up for this team. Ask a team admin to enable them."

export interface JoinedCall {
  callId: Id<'calls'>
  participationId: Id<'callJoins'>
  url: string
  token: string
  callQuality: CallQuality
}

export async function joinCall(
  ctx: MutationCtx,
  member: Doc<'members'>,
  wanted: { channelId: Id<'channels'>; callId?: Id<'calls'> },
): Promise<JoinedCall> {
  const channel = await requireChannel(ctx, member, wanted.channelId)
  const service = callService() ?? refuse('conflict', NOT_SET_UP)
  const live = await liveCallIn(ctx, channel._id)
  if (wanted.callId && wanted.callId !== live?._id) refuse('conflict', 'That call is over.')
  if (live) await requireSpaceIn(ctx, live, member)

  const callId = live ? await countIn(ctx, live, member) : await startCall(ctx, member, channel)
  const media = { muted: false, camera: false, screen: false, takesNotes: false }
  const joinId = await ctx.db.insert('callJoins', { callId, memberId: member._id, joinedAt: Date.now(), ...media })
  await noteBeat(ctx, joinId)
  await ctx.scheduler.runAfter(MAX_SILENCE_MS, internal.callJobs.checkSilence, { joinId })
  return {
    callId,
    participationId: joinId,
    url: service.url,
    token: joinToken(service, await getRow(ctx, joinId)),
    callQuality: withinTeamLimit(channel.callQualityChosen ?? 'standard', await getRow(ctx, member.teamId)),
  }
}

/** Only while `calls.live` shows them in it. */
export async function mayHear(ctx: QueryCtx, callName: string, identity: string): Promise<boolean> {
  const joinId = ctx.db.normalizeId('callJoins', identity.split('.')[1] ?? '')
  const join = joinId && (await ctx.db.get(joinId))
  return join?.callId === callName && join.leftAt === undefined && identityOf(join) === identity
}

/** The window ends its call for good at `not_found` and `forbidden`, so they stand for nothing else. */
export async function requireOwnJoin(ctx: QueryCtx, member: Doc<'members'>, joinId: Id<'callJoins'>) {
  const join = (await ctx.db.get(joinId)) ?? refuseNotFound()
  await requireCall(ctx, member, join.callId)
  return join.memberId === member._id ? join : refuse('forbidden', "That isn't your place in the call.")
}

/** At `conflict` the window joins again. */
export async function requireOpenJoin(ctx: QueryCtx, member: Doc<'members'>, joinId: Id<'callJoins'>) {
  const join = await requireOwnJoin(ctx, member, joinId)
  return join.leftAt === undefined ? join : refuse('conflict', "You're no longer in this call. Join it again.")
}

async function requireSpaceIn(ctx: QueryCtx, call: Doc<'calls'>, member: Doc<'members'>): Promise<void> {
  const joins = await openJoins(ctx, call._id)
  if (joins.length >= MAX_OPEN_JOINS) refuse('conflict', 'This call is full.')
  if (joins.filter((join) => join.memberId === member._id).length >= MAX_JOINS_OF_ONE_MEMBER) {
    refuse('conflict', `You're in this call ${MAX_JOINS_OF_ONE_MEMBER} times already. Leave it somewhere first.`)
  }
}

async function countIn(ctx: MutationCtx, { _id: callId, everyone }: Doc<'calls'>, member: Doc<'members'>) {
  if (!everyone.includes(member._id)) await ctx.db.patch(callId, { everyone: [...everyone, member._id] })
  return callId
}

async function startCall(ctx: MutationCtx, { _id: memberId, teamId }: Doc<'members'>, channel: Doc<'channels'>) {
  // Only who has it listed sees the call.
  if (channel.kind === 'direct') await noteDirectUse(ctx, channel._id)
  const start = { startedAt: Date.now(), startedBy: memberId, everyone: [memberId] }
  return ctx.db.insert('calls', { teamId, channelId: channel._id, ...start })
}
