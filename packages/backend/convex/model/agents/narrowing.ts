import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { unqueueTasksOf } from '../tasks/queue'
import { withdrawStartsOf } from '../terminals/withdrawing'
import { withdrawThreadsOf } from '../threads/upkeep'

/** Once a key of an agent was revoked or lost a scope, ends what only that allowed: one line for each module. */
export async function endWhatKeysAllowed(ctx: MutationCtx, agent: Doc<'members'>): Promise<void> {
  await unqueueTasksOf(ctx, agent)
  await withdrawStartsOf(ctx, agent)
  await withdrawThreadsOf(ctx, agent)
}
