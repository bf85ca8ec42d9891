import type { BridgeMessageOf } from '@varlo/protocol'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { nextNumber } from '../numbers'
import { getRow } from '../rows'

/** A bridge home may be copied with its link, and both would do all that the room asks: so only one is at work. */
export type Holding = { takenAt: number } | { heldBy: string; since?: number }

export async function takeLink(
  ctx: MutationCtx,
  { _id, machineId, holder }: Doc<'pairings'>,
  { home, hostname, takenAt }: BridgeMessageOf<'bridge_home'>,
): Promise<Holding> {
  const machine = await getRow(ctx, machineId)
  // A home started anew goes on at once. One that was copied whole, as a disk may be, gives way to who started later.
  const isSame = holder?.home === home && (takenAt === undefined || takenAt >= holder.takenAt)
  if (machine.online && !isSame) {
    return { heldBy: holder?.hostname ?? machine.hostname ?? machine.name, since: holder?.takenAt }
  }
  const taken = { home, hostname, takenAt: nextNumber(Math.max(holder?.takenAt ?? 0, takenAt ?? 0)) }
  await ctx.db.patch(_id, { holder: taken })
  return { takenAt: taken.takenAt }
}

/** Without a number, it asks as bridges did before homes were told. */
export function isHeldByOther({ holder }: Doc<'pairings'>, takenAt: number | undefined): boolean {
  return holder !== undefined && takenAt !== undefined && holder.takenAt !== takenAt
}
