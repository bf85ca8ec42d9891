import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuseNotFound } from '../channels/access'
import { refuse } from '../functions/refuse'
import { findRow, getRow } from '../rows'
import { isPrivateTo } from '../runs/rights'
import { openViewer } from '../runs/viewer'

export const MAX_SPACES = 200

export type Space = Doc<'spaces'>

/** Null also for a Space whose run is private to the member, an admin too. */
export async function findSpace(ctx: QueryCtx, member: Doc<'members'>, spaceId: string): Promise<Space | null> {
  const space = await findRow(ctx, 'spaces', spaceId)
  if (space?.teamId !== member.teamId) return null
  return (await isPrivateTo(openViewer(ctx, member), await getRow(ctx, space.runId))) ? null : space
}

export async function requireSpace(ctx: QueryCtx & { caller: Doc<'members'> }, spaceId: string): Promise<Space> {
  return (await findSpace(ctx, ctx.caller, spaceId)) ?? refuseNotFound()
}

export function requireRunning(space: Space): void {
  if (space.status !== 'live' || space.power !== 'running') refuse('conflict', "This Space isn't running.")
}

/** Those that are starting or live. */
export function goingSpacesOn(ctx: QueryCtx, machineId: Id<'machines'>): Promise<Space[]> {
  return ctx.db
    .query('spaces')
    .withIndex('by_machine_ended', (q) => q.eq('machineId', machineId).eq('endedAt', undefined))
    .take(MAX_SPACES)
}

export function spacesFoundOn(ctx: QueryCtx, machineId: Id<'machines'>) {
  return ctx.db
    .query('spacesFound')
    .withIndex('by_machine', (q) => q.eq('machineId', machineId))
    .first()
}
