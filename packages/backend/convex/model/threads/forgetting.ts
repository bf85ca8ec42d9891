import type { MutationCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { deleteSome } from '../rows'
import { itemsBetween } from './items'
import { changeThread, type Thread } from './threads'

const KEPT_MS = 30 * DAY_MS

/** Its run has ended, or someone opens it afterwards: then its machine sends its conversation once more. */
export function forgetLater(ctx: MutationCtx, thread: Thread): Promise<void> {
  return changeThread(ctx, thread, { forgetAt: Date.now() + KEPT_MS })
}

/** Deletes a part of the conversation that is due longest. False once nothing is due. */
export async function forgetSomeItems(ctx: MutationCtx): Promise<boolean> {
  const thread = await ctx.db
    .query('threads')
    .withIndex('by_forgetAt', (q) => q.gt('forgetAt', 0).lte('forgetAt', Date.now()))
    .first()
  if (!thread) return false
  const { _id, runId } = thread
  const diffs = ctx.db.query('threadDiffs').withIndex('by_run_turn', (q) => q.eq('runId', runId))
  const starts = ctx.db.query('threadStarts').withIndex('by_run', (q) => q.eq('runId', runId))
  const hadSome = await deleteSome(ctx, itemsBetween(ctx, runId), diffs, starts)
  if (!hadSome) {
    await ctx.db.patch(_id, { forgetAt: undefined, older: false, history: undefined, wholeFrom: undefined })
  }
  return true
}
