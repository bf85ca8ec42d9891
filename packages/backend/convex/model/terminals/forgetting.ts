import type { MutationCtx } from '../../_generated/server'
import { inputsOf } from './input'
import { chunksAfter } from './output'

const CHUNKS_AT_ONCE = 2_000
// One input may be a paste of 256 KiB.
const INPUTS_AT_ONCE = 12

/** Deletes a part of the history of the terminal that ended longest ago. False once nothing is due. */
export async function forgetSomeHistory(ctx: MutationCtx): Promise<boolean> {
  const terminal = await ctx.db
    .query('terminals')
    .withIndex('by_forgetAt', (q) => q.gt('forgetAt', 0).lte('forgetAt', Date.now()))
    .first()
  if (!terminal) return false
  const rows = [
    ...(await chunksAfter(ctx, terminal._id, 0).take(CHUNKS_AT_ONCE)),
    ...(await inputsOf(ctx, terminal._id).take(INPUTS_AT_ONCE)),
  ]
  for (const row of rows) await ctx.db.delete(row._id)
  if (rows.length === 0) await ctx.db.patch(terminal._id, { forgetAt: undefined })
  return true
}
