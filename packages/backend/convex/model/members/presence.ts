import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { differs, getRow } from '../rows'
import { MAX_MEMBERS } from './members'

type Presence = Doc<'presenceLists'>['members'][number]

const BEAT_LIFE_MS = 150_000
// With a beat a minute, someone who misses one is still shown as here.
const SHOWN_BY_MS = 125_000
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
  const isSteady = presence?.active === active && presence.lastSeenAt <= now
  if (isSteady && (await isShownBy(ctx, teamId, presence.lastSeenAt + SHOWN_BY_MS))) return
  if (presence) await ctx.db.patch(presence._id, { lastSeenAt: now, active })
  else await ctx.db.insert('presence', { teamId, memberId, lastSeenAt: now, active })
  await presenceChanged(ctx, teamId)
}

/** Every window watches presence, so the beats that change nothing but the time are shown together. */
export async function showBeats(ctx: MutationCtx, roundId: Id<'presenceRounds'>): Promise<void> {
  const { teamId } = await getRow(ctx, roundId)
  await ctx.db.delete(roundId)
  for (const { _id, memberId, lastSeenAt } of await rowsIn(ctx, teamId)) {
    const newest = Math.max(...(await beatsOf(ctx, { _id: memberId })).map(({ at }) => at))
    if (newest > lastSeenAt) await ctx.db.patch(_id, { lastSeenAt: newest })
  }
  await keepPresenceList(ctx, teamId)
}

/** Kept in one row a team, since every window reads it whenever someone comes or goes. */
export async function presenceIn(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Presence[]> {
  return (await findList(ctx, teamId))?.members ?? (await listAnew(ctx, teamId))
}

export async function forgetPresence(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const beat of await beatsOf(ctx, member)) await ctx.db.delete(beat._id)
  const presence = await presenceOf(ctx, member)
  if (!presence) return
  await ctx.db.delete(presence._id)
  await presenceChanged(ctx, member.teamId)
}

async function isShownBy(ctx: MutationCtx, teamId: Id<'teams'>, time: number): Promise<boolean> {
  if (time <= Date.now()) return false
  const planned = ctx.db.query('presenceRounds').withIndex('by_team', (q) => q.eq('teamId', teamId))
  const round = await planned.first()
  if (round) return (round.at ?? 0) <= time
  const roundId = await ctx.db.insert('presenceRounds', { teamId, at: time })
  await ctx.scheduler.runAt(time, internal.members.showPresence, { roundId })
  return true
}

/** A job of its own keeps the row, or all who come back to a restarted room would wait for one another at it. */
async function presenceChanged(ctx: MutationCtx, teamId: Id<'teams'>): Promise<void> {
  await ctx.scheduler.runAfter(0, internal.members.keepPresence, { teamId })
}

export async function keepPresenceList(ctx: MutationCtx, teamId: Id<'teams'>): Promise<void> {
  // Once the clock was set back, whoever has left would be shown as here until their last beat comes round again.
  const now = Date.now()
  for (const { _id, lastSeenAt } of await rowsIn(ctx, teamId)) {
    if (lastSeenAt > now) await ctx.db.patch(_id, { lastSeenAt: now })
  }
  const kept = await findList(ctx, teamId)
  const list = { teamId, members: await listAnew(ctx, teamId) }
  if (!kept) await ctx.db.insert('presenceLists', list)
  else if (differs(kept, list)) await ctx.db.patch(kept._id, list)
}

function findList(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'presenceLists'> | null> {
  return ctx.db
    .query('presenceLists')
    .withIndex('by_team', (q) => q.eq('teamId', teamId))
    .first()
}

async function listAnew(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Presence[]> {
  return (await rowsIn(ctx, teamId)).map(({ memberId, lastSeenAt, active }) => ({ memberId, lastSeenAt, active }))
}

function rowsIn(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'presence'>[]> {
  return ctx.db
    .query('presence')
    .withIndex('by_team', (q) => q.eq('teamId', teamId))
    .take(MAX_MEMBERS)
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
