import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { goesWith } from '../machines/machines'
import { getRow, takeFitting } from '../rows'
import { driverInStead, dropWheelRequests, setDriver } from './control'
import { dropSuggestions } from './suggestions'
import type { Surface, SurfaceId } from './surface'
import { dropWatchers } from './watching'

const MAX_WISHES = 2_000
const MOST_BYTES = 2_000_000

/** The work of a member who may no longer see it goes on, with nobody in control or with the machine's person. */
export async function leaveSurface(ctx: MutationCtx, member: Doc<'members'>, surface: Surface): Promise<void> {
  // Of one who has left, `dropWishesOf` drops all at once.
  if (member.removedAt === undefined) {
    await dropWheelRequests(ctx, surface._id, member._id)
    await dropSuggestions(ctx, surface._id, member._id)
  }
  if (surface.driver !== member._id) return
  const machine = await getRow(ctx, surface.machineId)
  if (goesWith(machine, member)) return
  const heir = await driverInStead(ctx, surface, machine)
  // Of a Space that an agent shared itself, that would be the agent.
  const isSameAgent = member.agentId !== undefined && heir?._id === member._id
  await setDriver(ctx, surface, isSameAgent ? undefined : heir)
}

/** Whatever they asked for or proposed, anywhere. */
export async function dropWishesOf(ctx: MutationCtx, { _id: memberId }: Doc<'members'>): Promise<void> {
  for (const table of ['wheelRequests', 'suggestions'] as const) {
    const wishes = ctx.db.query(table).withIndex('by_from', (q) => q.eq('from', memberId))
    for (const { _id } of await takeFitting(wishes, MAX_WISHES, MOST_BYTES)) await ctx.db.delete(_id)
  }
}

/** It has ended. */
export async function clearSurface(ctx: MutationCtx, surface: SurfaceId): Promise<void> {
  await dropWheelRequests(ctx, surface)
  await dropSuggestions(ctx, surface)
  await dropWatchers(ctx, surface)
}
