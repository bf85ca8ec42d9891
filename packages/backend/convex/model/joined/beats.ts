import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MINUTE_MS, SECOND_MS } from '../../lib/durations'

export const HEARTBEAT_MS = 30 * SECOND_MS
// Long enough that a short sleep of the computer ends nothing.
const MAX_SILENCE_MS = 10 * MINUTE_MS
const SWEPT_AT_ONCE = 20

export async function noteBeat(ctx: MutationCtx, joinedId: Id<'joinedRuns'>): Promise<void> {
  const beat = await findBeat(ctx, joinedId)
  if (beat) await ctx.db.patch(beat._id, { at: Date.now() })
  else await ctx.db.insert('joinedBeats', { joinedId, at: Date.now() })
}

export function findBeat(ctx: QueryCtx, joinedId: Id<'joinedRuns'>): Promise<Doc<'joinedBeats'> | null> {
  return ctx.db
    .query('joinedBeats')
    .withIndex('by_joined', (q) => q.eq('joinedId', joinedId))
    .first()
}

export function longSilent(ctx: QueryCtx): Promise<Doc<'joinedBeats'>[]> {
  return ctx.db
    .query('joinedBeats')
    .withIndex('by_at', (q) => q.lte('at', Date.now() - MAX_SILENCE_MS))
    .take(SWEPT_AT_ONCE)
}
