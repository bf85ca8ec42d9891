import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'

export const MAX_JOINED_RUNS = 100

export function findJoined(ctx: QueryCtx, runId: Id<'runs'>): Promise<Doc<'joinedRuns'> | null> {
  return ctx.db
    .query('joinedRuns')
    .withIndex('by_run', (q) => q.eq('runId', runId))
    .first()
}

export function liveJoinsOf(ctx: QueryCtx, personId: Id<'people'>): Promise<Doc<'joinedRuns'>[]> {
  return ctx.db
    .query('joinedRuns')
    .withIndex('by_person_ended', (q) => q.eq('personId', personId).eq('endedAt', undefined))
    .take(MAX_JOINED_RUNS)
}
