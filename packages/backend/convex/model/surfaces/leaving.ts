import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { getRow } from '../rows'
import { driverInStead, dropWheelRequests, setDriver } from './control'
import { dropSuggestions } from './suggestions'
import type { Surface, SurfaceId } from './surface'
import { dropWatchers } from './watching'

/** The work of a member who may no longer see it goes on, with nobody in control or with the machine's person. */
export async function leaveSurface(ctx: MutationCtx, member: Doc<'members'>, surface: Surface): Promise<void> {
  await dropWheelRequests(ctx, surface._id, member._id)
  await dropSuggestions(ctx, surface._id, member._id)
  if (surface.driver !== member._id) return
  await setDriver(ctx, surface, await driverInStead(ctx, surface, await getRow(ctx, surface.machineId)))
}

/** It has ended. */
export async function clearSurface(ctx: MutationCtx, surface: SurfaceId): Promise<void> {
  await dropWheelRequests(ctx, surface)
  await dropSuggestions(ctx, surface)
  await dropWatchers(ctx, surface)
}
