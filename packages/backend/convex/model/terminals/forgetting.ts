import type { MutationCtx } from '../../_generated/server'
import { takeFitting } from '../rows'
import { inputsOf } from './inputLog'
import { chunksAfter } from './output'

const ROWS_AT_ONCE = 2_000
const BYTES_AT_ONCE = 2_000_000

/** Deletes a part of the history of the terminal that ended longest ago. False once nothing is due. */
export async function forgetSomeHistory(ctx: MutationCtx): Promise<boolean> {
  const terminal = await ctx.db
    .query('terminals')
    .withIndex('by_forgetAt', (q) => q.gt('forgetAt', 0).lte('forgetAt', Date.now()))
    .first()
  if (!terminal) return false
  const rows = [
    ...(await takeFitting(chunksAfter(ctx, terminal._id, 0), ROWS_AT_ONCE, BYTES_AT_ONCE)),
    ...(await takeFitting(inputsOf(ctx, terminal._id), ROWS_AT_ONCE, BYTES_AT_ONCE)),
  ]
  for (const row of rows) await ctx.db.delete(row._id)
  if (rows.length === 0) await ctx.db.patch(terminal._id, { forgetAt: undefined })
  return true
}
