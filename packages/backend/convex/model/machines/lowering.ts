import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { narrowHearingOn } from '../runs/lifecycle'
import { keepSpacesWithin } from '../spaces/surface'
import { keepTerminalsWithin } from '../terminals/surface'
import { withdrawStartsOn } from '../terminals/withdrawing'
import { keepThreadsWithin } from '../threads/upkeep'
import { isOnlyWatched } from './machines'

/** Its settings changed: one line for each kind of work that must come down to what `machine` now allows. */
export async function keepWorkWithin(
  ctx: MutationCtx,
  machine: Doc<'machines'>,
  before: Doc<'machines'>,
): Promise<void> {
  await withdrawStartsOn(ctx, machine)
  await keepTerminalsWithin(ctx, machine)
  await keepSpacesWithin(ctx, machine)
  await keepThreadsWithin(ctx, machine)
  if (isOnlyWatched(machine) && !isOnlyWatched(before)) await narrowHearingOn(ctx, machine)
}
