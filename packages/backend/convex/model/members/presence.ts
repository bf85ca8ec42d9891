import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { getRow } from '../rows'
import { MAX_MEMBERS } from './members'

const BEAT_LIFE_MS = 150_000
// With a beat a minute, someone who misses one is still shown as here.
const ROUND_MS = 25_000
const MAX_LAUNCHES = 50

/** A member is active while any launch of their app says so: an idle window doesn't hide an active one. */
export async function recordBeat(
  ctx: MutationCtx,
  member: Doc<'members'>,
  beat: { sessionId: string; active: boolean },
): Promise<void> {
  const now = Date.now()
  let active = beat.active
  for (const earlier of await beatsOf(ctx, member)) {
    if (earlier.sessionId === beat.sessionId || now - earlier.at >= BEAT_LIFE_MS) await ctx.db.delete(earlier._id)
    else active ||= earlier.active
  }
  await ctx.db.insert('presenceBeats', { memberId: member._id, ...beat, at: now })

  const presence = await presenceOf(ctx, member)
  const { teamId, _id: memberId } = member
  if (!presence) await ctx.db.insert('presence', { teamId, memberId, lastSeenAt: now, active })
  else if (presence.active === active && now - presence.lastSeenAt < BEAT_LIFE_MS - ROUND_MS)
    await planRound(ctx, teamId)
  else await ctx.db.patch(presence._id, { lastSeenAt: now, active })
}

/** Every window watches presence, so the beats that change nothing but the time are shown together. */
export async function showBeats(ctx: MutationCtx, roundId: Id<'presenceRounds'>): Promise<void> {
  const { teamId } = await getRow(ctx, roundId)
  await ctx.db.delete(roundId)
  for (const { _id, memberId, lastSeenAt } of await presenceIn(ctx, teamId)) {
    const newest = Math.max(...(await beatsOf(ctx, { _id: memberId })).map(({ at }) => at))
    if (newest > lastSeenAt) await ctx.db.patch(_id, { lastSeenAt: newest })
  }
}

export function presenceIn(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'presence'>[]> {
  return ctx.db
    .query('presence')
    .withIndex('by_team', (q) => q.eq('teamId', teamId))
    .take(MAX_MEMBERS)
}

export async function forgetPresence(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const beat of await beatsOf(ctx, member)) await ctx.db.delete(beat._id)
  const presence = await presenceOf(ctx, member)
  if (presence) await ctx.db.delete(presence._id)
}

async function planRound(ctx: MutationCtx, teamId: Id<'teams'>): Promise<void> {
  const planned = ctx.db.query('presenceRounds').withIndex('by_team', (q) => q.eq('teamId', teamId))
  if (await planned.first()) return
  const roundId = await ctx.db.insert('presenceRounds', { teamId })
  await ctx.scheduler.runAfter(ROUND_MS, internal.members.showPresence, { roundId })
}

function beatsOf(ctx: QueryCtx, member: Pick<Doc<'members'>, '_id'>) {
  return ctx.db
    .query('presenceBeats')
    .withIndex('by_member', (q) => q.eq('memberId', member._id))
    .take(MAX_LAUNCHES)
}

function presenceOf(ctx: QueryCtx, member: Doc<'members'>) {
  return ctx.db
    .query('presence')
    .withIndex('by_member', (q) => q.eq('memberId', member._id))
    .first()
}
