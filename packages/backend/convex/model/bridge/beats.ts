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
  const beatId = beat?._id ?? (await ctx.db.insert('machineBeats', { machineId: machine._id, at }))
  if (machine.online) return false
  await ctx.db.patch(machine._id, { online: true, lastSeenAt: undefined })
  await checkLater(ctx, machine._id, { _id: beatId, at })
  return true
}

/** Its bridge has said that it ends. The beat goes too, so that the check that waits for it finds nothing to follow. */
export async function endBeats(ctx: MutationCtx, machineId: Id<'machines'>): Promise<void> {
  const beat = await findBeat(ctx, machineId)
  if (beat) await ctx.db.delete(beat._id)
  if ((await getRow(ctx, machineId)).online) await ctx.db.patch(machineId, { online: false, lastSeenAt: Date.now() })
}

/** Going offline ends no work: the same bridge process may be back. */
export async function checkSilence(
  ctx: MutationCtx,
  machineId: Id<'machines'>,
  beatId?: Id<'machineBeats'>,
): Promise<void> {
  const beat = beatId ? await ctx.db.get(beatId) : await findBeat(ctx, machineId)
  if (!beat || !(await getRow(ctx, machineId)).online) return
  if (Date.now() < beat.at + OFFLINE_AFTER_MS) await checkLater(ctx, machineId, beat)
  else await ctx.db.patch(machineId, { online: false, lastSeenAt: beat.at })
}

async function checkLater(
  ctx: MutationCtx,
  machineId: Id<'machines'>,
  { _id: beatId, at }: Pick<Doc<'machineBeats'>, '_id' | 'at'>,
): Promise<void> {
  await ctx.scheduler.runAt(at + OFFLINE_AFTER_MS, internal.bridge.checkOnline, { machineId, beatId })
}

function findBeat(ctx: QueryCtx, machineId: Id<'machines'>) {
  return ctx.db
    .query('machineBeats')
    .withIndex('by_machine', (q) => q.eq('machineId', machineId))
    .first()
}
