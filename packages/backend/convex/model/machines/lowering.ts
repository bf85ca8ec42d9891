import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { keepTerminalsWithin } from '../terminals/access'

/** Its settings changed: one line for each kind of work that must come down to what `machine` now allows. */
export async function keepWorkWithin(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  await keepTerminalsWithin(ctx, machine)
}
