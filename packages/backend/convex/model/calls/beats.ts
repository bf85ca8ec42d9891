import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MINUTE_MS } from '../../lib/durations'

export const MAX_SILENCE_MS = MINUTE_MS

export async function noteBeat(ctx: MutationCtx, joinId: Id<'callJoins'>): Promise<void> {
  const beat = await findBeat(ctx, joinId)
  if (beat) await ctx.db.patch(beat._id, { at: Date.now() })
  else await ctx.db.insert('callBeats', { joinId, at: Date.now() })
}

export function findBeat(ctx: QueryCtx, joinId: Id<'callJoins'>): Promise<Doc<'callBeats'> | null> {
  return ctx.db
    .query('callBeats')
    .withIndex('by_join', (q) => q.eq('joinId', joinId))
    .first()
}
