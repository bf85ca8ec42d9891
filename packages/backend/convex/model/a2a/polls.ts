import { internal } from '../../_generated/api'
import type { Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { SECOND_MS } from '../../lib/durations'
import { getRow } from '../rows'
import { type A2aRun, messagesThatAre } from './records'

export const FIRST_STEP_MS = 2 * SECOND_MS

export async function schedulePoll(ctx: MutationCtx, { runId, turn }: A2aRun, stepMs: number): Promise<void> {
  await ctx.scheduler.runAfter(stepMs, internal.a2aJobs.poll, { runId, turn, stepMs, dueAt: Date.now() + stepMs })
}

/** Something is about to change, and the next poll may be minutes away. */
export async function pollSoon(ctx: MutationCtx, rowId: Id<'a2aRuns'>): Promise<void> {
  const row = await getRow(ctx, rowId)
  // The answer to a message begins them anew, and would count for nothing after another turn.
  if (!row.following || (await messagesThatAre(ctx, row.runId, 'sending')).length > 0) return
  const turn = row.turn + 1
  await ctx.db.patch(rowId, { turn })
  await schedulePoll(ctx, { ...row, turn }, FIRST_STEP_MS)
}
