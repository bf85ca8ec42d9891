import type { ReportedRunState, RunSource } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { getRow, takeFitting } from '../rows'

export const MAX_LISTED_RUNS = 1_000
const MAX_RUNS_OF_TASK = 200
// A bridge may fill every row with a long prompt.
const MOST_BYTES = 4 * 1024 * 1024

/** How its bridge names it. Nothing for a run that is in no terminal and no thread. */
export function sourceOf({
  terminalId,
  threadRef,
}: Pick<Doc<'runs'>, 'terminalId' | 'threadRef'>): RunSource | undefined {
  if (terminalId) return { kind: 'terminal', terminalId }
  return threadRef === undefined ? undefined : { kind: 'thread', threadRef }
}

/** On a person or an agent: one that is being stopped needs nobody any more. */
export function isWaiting({ state, stopConfirmation }: Pick<Doc<'runs'>, 'state' | 'stopConfirmation'>): boolean {
  return state === 'waiting' && stopConfirmation !== 'pending'
}

/** What waited goes on for as long as it takes to stop it. */
export function workStateOf(run: Pick<Doc<'runs'>, 'state' | 'stopConfirmation'>): ReportedRunState {
  return run.state === 'waiting' && !isWaiting(run) ? 'working' : run.state
}

/** Those that have not ended, newest first. */
export function goingRunsIn(ctx: QueryCtx, teamId: Id<'teams'> | undefined): Promise<Doc<'runs'>[]> {
  const going = ctx.db
    .query('runs')
    .withIndex('by_team_ended', (q) => q.eq('teamId', teamId).eq('endedAt', undefined))
    .order('desc')
  return takeFitting(going, MAX_LISTED_RUNS, MOST_BYTES)
}

/** Those that have not ended, in its terminals, threads and Spaces, newest first. */
export function goingRunsOn(ctx: QueryCtx, machineId: Id<'machines'>): Promise<Doc<'runs'>[]> {
  const going = ctx.db
    .query('runs')
    .withIndex('by_machine_ended', (q) => q.eq('machineId', machineId).eq('endedAt', undefined))
    .order('desc')
  return takeFitting(going, MAX_LISTED_RUNS, MOST_BYTES)
}

/** Oldest first. */
export async function runsOfTask(ctx: QueryCtx, taskId: Id<'tasks'>): Promise<Doc<'runs'>[]> {
  const newest = await ctx.db
    .query('runs')
    .withIndex('by_task', (q) => q.eq('taskId', taskId))
    .order('desc')
    .take(MAX_RUNS_OF_TASK)
  return newest.reverse()
}

/** 0 when there is none, or none from `since` on. */
export async function lastChangeIn(ctx: QueryCtx, teamId: Id<'teams'> | undefined, since = 0): Promise<number> {
  const newest = await ctx.db
    .query('runs')
    .withIndex('by_team_changed', (q) => q.eq('teamId', teamId).gte('stateChangedAt', since))
    .order('desc')
    .first()
  return newest?.stateChangedAt ?? 0
}

/** What it works on: its task's title, else its own. */
export async function workTitle(
  ctx: QueryCtx,
  run: Pick<Doc<'runs'>, 'taskId' | 'title'>,
): Promise<string | undefined> {
  return run.taskId ? (await getRow(ctx, run.taskId)).title : run.title
}
