import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { accountableId } from '../members/memberRefs'
import { isFirstIn } from '../once'
import { differs } from '../rows'
import { isUnfiled, unfiledIn } from './lists'
import { isClosedJoin } from './rights'

type Run = Doc<'runs'>

/**
 * How many runs `runs.unfiled` lists. Every window shows it, so it is kept in one row a team, which stays as it is while
 * those runs only change their state. Within the hour a check counts out what ended too long ago.
 */
export async function countUnfiled(ctx: QueryCtx, member: Doc<'members'>): Promise<number> {
  const { seenByAll, joined } = (await findKept(ctx, member.teamId)) ?? (await countAnew(ctx, member.teamId))
  return seenByAll + joined.filter((memberId) => memberId === accountableId(member)).length
}

export async function unfiledChanged(ctx: MutationCtx, run: Run, before?: Run): Promise<void> {
  const { teamId } = run
  if (!teamId || countsFor(run) === (before && countsFor(before))) return
  if (isFirstIn(ctx, `the count of ${teamId}`)) await ctx.scheduler.runAfter(0, internal.runs.keepUnfiled, { teamId })
}

export async function keepUnfiledCount(ctx: MutationCtx, teamId: Id<'teams'>): Promise<void> {
  const kept = await findKept(ctx, teamId)
  const row = { teamId, ...(await countAnew(ctx, teamId)) }
  if (!kept) await ctx.db.insert('unfiledCounts', row)
  else if (differs(kept, row)) await ctx.db.patch(kept._id, row)
}

function findKept(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'unfiledCounts'> | null> {
  return ctx.db
    .query('unfiledCounts')
    .withIndex('by_team', (q) => q.eq('teamId', teamId))
    .first()
}

async function countAnew(ctx: QueryCtx, teamId: Id<'teams'>) {
  const runs = await unfiledIn(ctx, teamId)
  const joined = runs.filter(isClosedJoin)
  return {
    seenByAll: runs.length - joined.length,
    joined: joined.flatMap(({ startedBy }) => startedBy ?? []),
  }
}

function countsFor(run: Run): string | undefined {
  if (!isUnfiled(run)) return undefined
  return isClosedJoin(run) ? run.startedBy : 'everyone'
}
