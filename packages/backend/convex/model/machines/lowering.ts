import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { getRow } from '../rows'
import { changeRun } from '../runs/lifecycle'
import { goingRunsOn } from '../runs/runs'
import { keepSpaceWithin } from '../spaces/surface'
import { keepTerminalWithin } from '../terminals/surface'
import { keepThreadWithin } from '../threads/upkeep'
import { RUNS_AT_ONCE } from './endingWork'
import { isOnlyWatched } from './machines'

/** Its settings changed, and what runs on it comes down to what `machine` now allows. */
export async function keepWorkWithin(
  ctx: MutationCtx,
  machine: Doc<'machines'>,
  before: Doc<'machines'>,
): Promise<void> {
  const runIds = (await goingRunsOn(ctx, machine._id)).map(({ _id }) => _id)
  await keepRunsWithin(ctx, machine._id, runIds, isOnlyWatched(machine) && !isOnlyWatched(before))
}

/** `narrows`: the machine was just set to View. A driver may open a run to everyone again. */
export async function keepRunsWithin(
  ctx: MutationCtx,
  machineId: Id<'machines'>,
  runIds: Id<'runs'>[],
  narrows: boolean,
): Promise<void> {
  const machine = await getRow(ctx, machineId)
  for (const runId of runIds.slice(0, RUNS_AT_ONCE)) {
    await keepRunWithin(ctx, machine, await getRow(ctx, runId))
    if (narrows) await changeRun(ctx, await getRow(ctx, runId), { hears: 'driver' })
  }
  const rest = { machineId, runIds: runIds.slice(RUNS_AT_ONCE), narrows }
  if (rest.runIds.length > 0) await ctx.scheduler.runAfter(0, internal.machines.lowerRest, rest)
}

/** One line for each kind of work. */
async function keepRunWithin(ctx: MutationCtx, machine: Doc<'machines'>, run: Doc<'runs'>): Promise<void> {
  await keepTerminalWithin(ctx, machine, run)
  await keepSpaceWithin(ctx, machine, run)
  await keepThreadWithin(ctx, machine, run)
}
