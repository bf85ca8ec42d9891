import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { getRow } from '../rows'

const OFFLINE_AFTER_MS = 90_000

/** True when this brought the machine online. */
export async function recordBeat(ctx: MutationCtx, machine: Doc<'machines'>): Promise<boolean> {
  const at = Date.now()
  const beat = await findBeat(ctx, machine._id)
  if (beat) await ctx.db.patch(beat._id, { at })
  else await ctx.db.insert('machineBeats', { machineId: machine._id, at })
  if (machine.online) return false
  await ctx.db.patch(machine._id, { online: true, lastSeenAt: undefined })
  await checkLater(ctx, machine._id, at)
  return true
}

/** Going offline ends no work: the same bridge process may be back. */
export async function checkSilence(ctx: MutationCtx, machineId: Id<'machines'>): Promise<void> {
  const beat = await findBeat(ctx, machineId)
  if (!beat || !(await getRow(ctx, machineId)).online) return
  if (Date.now() < beat.at + OFFLINE_AFTER_MS) await checkLater(ctx, machineId, beat.at)
  else await ctx.db.patch(machineId, { online: false, lastSeenAt: beat.at })
}

async function checkLater(ctx: MutationCtx, machineId: Id<'machines'>, beatAt: number): Promise<void> {
  await ctx.scheduler.runAt(beatAt + OFFLINE_AFTER_MS, internal.bridge.checkOnline, { machineId })
}

function findBeat(ctx: QueryCtx, machineId: Id<'machines'>) {
  return ctx.db
    .query('machineBeats')
    .withIndex('by_machine', (q) => q.eq('machineId', machineId))
    .first()
}
