import { getDocumentSize } from 'convex/values'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { isFirstIn } from '../once'
import { differs } from '../rows'
import { goingRunsIn, workStateOf } from './runs'
import type { RosterRun } from './tables'

// A document holds 1 MiB.
const MOST_BYTES = 1_000_000
// One function may read 16 MiB.
const CHECKED_AT_ONCE = 10

/**
 * The team's runs that have not ended, newest first. They are kept in one row, since each window reads them at every
 * change of one. A team has that row from its first change on.
 */
export async function rosterRunsIn(ctx: QueryCtx, teamId: Id<'teams'>): Promise<RosterRun[]> {
  return (await findKept(ctx, teamId))?.runs ?? (await readAnew(ctx, teamId))
}

/** A job of its own keeps the row, or all changes of a team's runs would wait for one another at it. */
export async function rosterChanged(ctx: MutationCtx, run: Doc<'runs'>, before?: Doc<'runs'>): Promise<void> {
  const { teamId } = run
  if (!teamId || (before && before.endedAt === run.endedAt && !differs(toRosterRun(before), toRosterRun(run)))) return
  if (isFirstIn(ctx, `the roster of ${teamId}`)) await ctx.scheduler.runAfter(0, internal.runs.keepRoster, { teamId })
}

export async function keepRosterRuns(ctx: MutationCtx, teamId: Id<'teams'>): Promise<void> {
  const kept = await findKept(ctx, teamId)
  const row = { teamId, runs: await readAnew(ctx, teamId) }
  if (getDocumentSize(row) > MOST_BYTES) {
    if (kept) await ctx.db.delete(kept._id)
  } else if (!kept) await ctx.db.insert('rosterRuns', row)
  else if (differs(kept, row)) await ctx.db.patch(kept._id, row)
}

/** A row is left behind where its job failed, or an older build was put back for a while, which knows no such rows. */
export async function checkRosterRuns(ctx: MutationCtx, cursor: string | null): Promise<void> {
  const { page, isDone, continueCursor } = await ctx.db
    .query('rosterRuns')
    .paginate({ cursor, numItems: CHECKED_AT_ONCE })
  for (const { teamId } of page) {
    await ctx.scheduler.runAfter(0, internal.runs.keepRoster, { teamId })
    await ctx.scheduler.runAfter(0, internal.runs.keepUnfiled, { teamId })
  }
  if (!isDone) await ctx.scheduler.runAfter(0, internal.runs.checkRosters, { cursor: continueCursor })
}

function findKept(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'rosterRuns'> | null> {
  return ctx.db
    .query('rosterRuns')
    .withIndex('by_team', (q) => q.eq('teamId', teamId))
    .first()
}

async function readAnew(ctx: QueryCtx, teamId: Id<'teams'>): Promise<RosterRun[]> {
  return (await goingRunsIn(ctx, teamId)).map(toRosterRun)
}

export function toRosterRun(run: Doc<'runs'>): RosterRun {
  const { _id: runId, teamId, harness, taskId, title, taskChannelId, place, startedBy, driver, givenTo } = run
  const { terminalId, threadRef, spaceId, joined, open } = run
  return {
    ...{ runId, teamId, harness, state: workStateOf(run), taskId, title, taskChannelId, startedBy, driver, givenTo },
    place: place && { channelId: place.channelId },
    ...{ terminalId, threadRef, spaceId, joined, open },
  }
}
