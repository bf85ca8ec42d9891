import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { endSpacesOn } from '../spaces/sharing'
import { closeTerminalsOn } from '../terminals/ending'
import { loseThreadsOn } from '../threads/upkeep'

/**
 * The machine stopped sharing, was unlinked or has a new bridge process: one line for each kind of work on it. What is
 * live counts as stopped, and what is still starting fails with `failReason`.
 */
export async function endWorkOn(
  ctx: MutationCtx,
  machine: Doc<'machines'>,
  failReason: string,
  isSpared: (terminal: Doc<'terminals'>) => boolean = () => false,
): Promise<void> {
  await closeTerminalsOn(ctx, machine, failReason, isSpared)
  await endSpacesOn(ctx, machine, failReason)
  await loseThreadsOn(ctx, machine, failReason)
}
