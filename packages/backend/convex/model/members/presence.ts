import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'

const BEAT_LIFE_MS = 150_000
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
  if (presence) await ctx.db.patch(presence._id, { lastSeenAt: now, active })
  else await ctx.db.insert('presence', { teamId: member.teamId, memberId: member._id, lastSeenAt: now, active })
}

export async function forgetPresence(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const beat of await beatsOf(ctx, member)) await ctx.db.delete(beat._id)
  const presence = await presenceOf(ctx, member)
  if (presence) await ctx.db.delete(presence._id)
}

function beatsOf(ctx: QueryCtx, member: Doc<'members'>) {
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
