import { type Access, minAccess } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { logActivity } from '../activity/activity'
import { queueToBridge } from '../bridge/inbox'
import { refuse } from '../functions/refuse'
import { requireSharing } from '../machines/machines'
import { named } from '../members/memberRefs'
import { getRow } from '../rows'
import { addRun, changeRun, endRun } from '../runs/lifecycle'
import { clearSurface } from '../surfaces/leaving'
import { failPendingActions } from './actions'
import { goingSpacesOn, MAX_SPACES, type Space, spacesFoundOn } from './spaces'
import { forgetViews } from './views'

export async function shareSpace(
  ctx: MutationCtx,
  member: Doc<'members'>,
  machine: Doc<'machines'>,
  { spaceRef, access: askedAccess }: { spaceRef: string; access: Access },
): Promise<Id<'spaces'>> {
  const going = await goingSpacesOn(ctx, machine._id)
  const shared = going.find((space) => space.spaceRef === spaceRef)
  if (shared) return shared._id
  requireSharing(machine)
  const { name, os, kind, state } =
    (await spacesFoundOn(ctx, machine._id))?.spaces.find((found) => found.spaceRef === spaceRef) ??
    refuse('not_found', "That Space isn't on this machine any more.")
  if (going.length >= MAX_SPACES) refuse('conflict', `${machine.name} shares ${MAX_SPACES} Spaces already.`)

  const place = { teamId: machine.teamId, machineId: machine._id }
  const run = await addRun(ctx, {
    ...place,
    title: name,
    harness: 'space',
    startedBy: member._id,
    starterName: member.name,
  })
  const access = minAccess(askedAccess, machine.mostOpenAccess)
  const spaceId = await ctx.db.insert('spaces', {
    ...{ ...place, runId: run._id, spaceRef, name, os, kind },
    status: 'starting',
    power: state ?? 'running',
    access,
    loweredFrom: access === askedAccess ? undefined : askedAccess,
    sharedBy: member._id,
    driver: member._id,
    gateway: [],
  })
  await changeRun(ctx, run, { spaceId })
  await logActivity(ctx, member, 'run.started', run._id)
  await queueToBridge(ctx, machine, { type: 'share_space', spaceId, spaceRef, sharedBy: named(member), access })
  return spaceId
}

/** It ends in the room at once, so also while its machine is offline. */
export async function unshareSpace(ctx: MutationCtx, space: Space): Promise<void> {
  if (space.endedAt === undefined) await endSpace(ctx, space)
  const machine = await getRow(ctx, space.machineId)
  await queueToBridge(ctx, machine, { type: 'unshare_space', spaceId: space._id }, `unshare:${space._id}`)
}

/** With a `failReason` it never started. */
export async function endSpace(ctx: MutationCtx, space: Space, failReason?: string): Promise<void> {
  const hasFailed = failReason !== undefined
  await ctx.db.patch(space._id, { status: hasFailed ? 'failed' : 'ended', failReason, endedAt: Date.now() })
  await forgetViews(ctx, space._id)
  await failPendingActions(ctx, space._id)
  await clearSurface(ctx, space._id)
  await endRun(ctx, await getRow(ctx, space.runId), hasFailed ? 'failed' : 'stopped', { reason: failReason })
}

/** Its machine has dropped it. */
export async function loseSpace(ctx: MutationCtx, { spaceId }: Doc<'runs'>, failReason: string): Promise<void> {
  const space = spaceId && (await getRow(ctx, spaceId))
  if (!space || space.endedAt !== undefined) return
  await endSpace(ctx, space, space.status === 'starting' ? failReason : undefined)
}
