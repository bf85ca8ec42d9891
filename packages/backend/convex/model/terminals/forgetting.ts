import type { MutationCtx } from '../../_generated/server'
import { deleteSome } from '../rows'
import { rowsAfter } from './chunks'
import { framesOf } from './frames'
import { inputsOf } from './inputLog'

/** Deletes a part of the history of the terminal that ended longest ago. False once nothing is due. */
export async function forgetSomeHistory(ctx: MutationCtx): Promise<boolean> {
  const terminal = await ctx.db
    .query('terminals')
    .withIndex('by_forgetAt', (q) => q.gt('forgetAt', 0).lte('forgetAt', Date.now()))
    .first()
  if (!terminal) return false
  const { _id } = terminal
  const hadSome = await deleteSome(ctx, rowsAfter(ctx, _id, 0), framesOf(ctx, _id), inputsOf(ctx, _id))
  if (!hadSome) await ctx.db.patch(_id, { forgetAt: undefined })
  return true
}
