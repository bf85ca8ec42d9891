import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { getRow } from '../rows'
import { keepWithinMachine } from '../surfaces/access'
import type { Surface, SurfaceId } from '../surfaces/surface'
import { requireSpace, type Space } from './spaces'
import { closeViews } from './views'

export function spaceSurface(space: Space): Surface {
  const spaceId = space._id
  return {
    ...space,
    noun: 'Space',
    startedBy: space.sharedBy,
    isKeptForStarter: true,
    async save(ctx, fields) {
      await ctx.db.patch(spaceId, fields)
      if (!('driver' in fields)) return
      await closeViews(ctx, spaceId, 'wheel_moved', (view) => view.interactive && view.memberId !== fields.driver)
    },
    driverMessage: (driver) => ({ type: 'space_driver_changed', spaceId, driver }),
    accessMessage: (access) => ({ type: 'change_space_access', spaceId, access }),
  }
}

export async function requireSpaceSurface(ctx: QueryCtx & { caller: Doc<'members'> }, spaceId: SurfaceId) {
  return spaceSurface(await requireSpace(ctx, spaceId))
}

export async function keepSpaceWithin(ctx: MutationCtx, machine: Doc<'machines'>, { spaceId }: Doc<'runs'>) {
  if (spaceId) await keepWithinMachine(ctx, spaceSurface(await getRow(ctx, spaceId)), machine)
}
