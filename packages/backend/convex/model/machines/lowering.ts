import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { getRow } from '../rows'
import { changeRun } from '../runs/lifecycle'
import { someGoingRunsOn } from '../runs/runs'
import { keepSpaceWithin } from '../spaces/surface'
import { changesMany } from '../tasks/workChanged'
import { keepTerminalWithin } from '../terminals/surface'
import { keepThreadWithin } from '../threads/upkeep'
import { RUNS_AT_ONCE } from './endingWork'
import { isOnlyWatched } from './machines'

/** Its settings changed, and what runs on it comes down to what `machine` now allows. */
export function keepWorkWithin(ctx: MutationCtx, machine: Doc<'machines'>, before: Doc<'machines'>): Promise<void> {
  return keepRunsWithin(ctx, machine._id, isOnlyWatched(machine) && !isOnlyWatched(before))
}

/**
 * `narrows`: the machine was just set to View. A driver may open a run to everyone again. What is too much for one call
 * follows: each begins behind the last run of the one before.
 */
export async function keepRunsWithin(
  ctx: MutationCtx,
  machineId: Id<'machines'>,
  narrows: boolean,
  before?: number,
): Promise<void> {
  const machine = await getRow(ctx, machineId)
  const runs = await someGoingRunsOn(ctx, machineId, RUNS_AT_ONCE, before)
  changesMany(ctx)
  for (const run of runs) {
    await keepRunWithin(ctx, machine, run)
    if (narrows) await changeRun(ctx, await getRow(ctx, run._id), { hears: 'driver' })
  }
  const last = runs.at(-1)
  if (last)
    await ctx.scheduler.runAfter(0, internal.machines.lowerRest, { machineId, narrows, before: last._creationTime })
}

/** One line for each kind of work. */
async function keepRunWithin(ctx: MutationCtx, machine: Doc<'machines'>, run: Doc<'runs'>): Promise<void> {
  await keepTerminalWithin(ctx, machine, run)
  await keepSpaceWithin(ctx, machine, run)
  await keepThreadWithin(ctx, machine, run)
}
