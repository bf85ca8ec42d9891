import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { queueToBridge } from '../bridge/inbox'
import { getRow } from '../rows'

// Well within the time for which a bridge believes it.
const TELL_EVERY_MS = 30_000

/** A bridge sends what nobody reads about once a second, and at once while it is told that someone does. */
export async function outputIsRead(ctx: MutationCtx, terminal: Doc<'terminals'>): Promise<void> {
  const terminalId = terminal._id
  const at = Date.now()
  const told = await findTold(ctx, terminalId)
  // It is later than the present once the clock was set back.
  if (told && told.at <= at && at < told.at + TELL_EVERY_MS) return
  if (told) await ctx.db.patch(told._id, { at })
  else await ctx.db.insert('terminalReads', { terminalId, at })
  const machine = await getRow(ctx, terminal.machineId)
  await queueToBridge(ctx, machine, { type: 'terminal_watched', terminalId }, `read:${terminalId}`)
}

export async function outputIsOver(ctx: MutationCtx, terminalId: Id<'terminals'>): Promise<void> {
  const told = await findTold(ctx, terminalId)
  if (told) await ctx.db.delete(told._id)
}

function findTold(ctx: QueryCtx, terminalId: Id<'terminals'>) {
  return ctx.db
    .query('terminalReads')
    .withIndex('by_terminal', (q) => q.eq('terminalId', terminalId))
    .first()
}
