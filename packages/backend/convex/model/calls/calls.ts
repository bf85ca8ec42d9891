import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuseNotFound, requireChannel } from '../channels/access'

export const MAX_OPEN_JOINS = 200
const MAX_LIVE_CALLS = 200

/** A call is seen by whoever can read its channel. */
export async function requireCall(ctx: QueryCtx, member: Doc<'members'>, callId: Id<'calls'>) {
  const call = (await ctx.db.get(callId)) ?? refuseNotFound()
  return { call, channel: await requireChannel(ctx, member, call.channelId) }
}

export function callsIn(ctx: QueryCtx, channelId: Id<'channels'>, most: number): Promise<Doc<'calls'>[]> {
  return ctx.db
    .query('calls')
    .withIndex('by_channel_startedAt', (q) => q.eq('channelId', channelId))
    .order('desc')
    .take(most)
}

export async function liveCallIn(ctx: QueryCtx, channelId: Id<'channels'>): Promise<Doc<'calls'> | undefined> {
  const [newest] = await callsIn(ctx, channelId, 1)
  return newest?.endedAt === undefined ? newest : undefined
}

export function liveCallsOf(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'calls'>[]> {
  return ctx.db
    .query('calls')
    .withIndex('by_team_endedAt', (q) => q.eq('teamId', teamId).eq('endedAt', undefined))
    .take(MAX_LIVE_CALLS)
}

/** As they came. */
export function openJoins(ctx: QueryCtx, callId: Id<'calls'>): Promise<Doc<'callJoins'>[]> {
  return ctx.db
    .query('callJoins')
    .withIndex('by_call_leftAt', (q) => q.eq('callId', callId).eq('leftAt', undefined))
    .take(MAX_OPEN_JOINS)
}

export async function isInCall(ctx: QueryCtx, memberId: Id<'members'>, callId: Id<'calls'>): Promise<boolean> {
  return (await openJoins(ctx, callId)).some((join) => join.memberId === memberId)
}
