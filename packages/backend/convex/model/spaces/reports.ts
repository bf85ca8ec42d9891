import type { BridgeMessage, BridgeMessageOf, FoundSpace } from '@varlo/protocol'
import { cutWhole } from '@varlo/protocol/cutWhole'
import { isSpaceViewPath } from '@varlo/protocol/spaceViewPath'
import type { Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { queueToBridge } from '../bridge/inbox'
import { differs, findRow, getRow } from '../rows'
import { takeClampedAccess } from '../surfaces/access'
import { driverRejected } from '../surfaces/control'
import { takeActionResult } from './actions'
import { endSpace, unshareSpace } from './sharing'
import { MAX_SPACES, type Space, spacesFoundOn } from './spaces'
import { spaceSurface } from './surface'
import { closeViews } from './views'

const MAX_NAME_LENGTH = 200
const MAX_GATEWAYS = 32
const GATEWAY = /^http:\/\/[^/?#@\s]{1,260}$/

type SpaceReport = Extract<BridgeMessage, { spaceId: string }>

export function isSpaceReport(report: BridgeMessage): report is SpaceReport {
  return 'spaceId' in report
}

export async function takeFoundSpaces(ctx: MutationCtx, machineId: Id<'machines'>, found: FoundSpace[]): Promise<void> {
  const spaces = found
    .filter(({ spaceRef, os = '', kind = '' }) => (spaceRef + os + kind).length <= 4 * MAX_NAME_LENGTH)
    .slice(0, MAX_SPACES)
    .map((space) => ({ ...space, name: cutWhole(space.name, MAX_NAME_LENGTH) }))
  const known = await spacesFoundOn(ctx, machineId)
  if (!known) await ctx.db.insert('spacesFound', { machineId, spaces })
  else if (differs(known, { spaces })) await ctx.db.patch(known._id, { spaces })
}

export async function takeSpaceReport(ctx: MutationCtx, machineId: Id<'machines'>, report: SpaceReport): Promise<void> {
  const space = await findRow(ctx, 'spaces', report.spaceId)
  if (space?.machineId !== machineId) return
  // The room has given this share up. Left alone, the bridge would keep it where nobody can end it.
  if (space.endedAt !== undefined) return report.type === 'space_shared' ? unshareSpace(ctx, space) : undefined
  switch (report.type) {
    case 'space_shared': {
      if (space.status === 'live') return
      // The bridge tells any other power next.
      const gateway = report.gateway.filter((address) => GATEWAY.test(address)).slice(0, MAX_GATEWAYS)
      await ctx.db.patch(space._id, { status: 'live', power: 'running', gateway })
      return takeClampedAccess(ctx, spaceSurface(space), report.access)
    }
    case 'space_share_failed':
      return space.status === 'starting' ? endSpace(ctx, space, report.reason) : undefined
    case 'space_ended':
      return endSpace(ctx, space)
    case 'space_access':
      return takeClampedAccess(ctx, spaceSurface(space), report.access)
    case 'space_power':
      await ctx.db.patch(space._id, { power: report.state })
      return report.state === 'running' ? undefined : closeViews(ctx, space._id, 'space_stopped')
    case 'space_view_ready':
    case 'space_view_failed':
      return takeViewReport(ctx, space, report)
    case 'space_action_result':
      return takeActionResult(ctx, space, report)
    case 'space_rejected':
      return driverRejected(ctx, spaceSurface(space), report.memberId)
    case 'space_view_renewed':
      // The gateway puts the new ticket in by itself, and new addresses would reload the viewer.
      return
    default:
      return report satisfies never
  }
}

async function takeViewReport(
  ctx: MutationCtx,
  { _id: spaceId, machineId }: Space,
  report: BridgeMessageOf<'space_view_ready' | 'space_view_failed'>,
): Promise<void> {
  const found = await findRow(ctx, 'spaceViews', report.viewId)
  const view = found?.spaceId === spaceId ? found : undefined
  if (report.type === 'space_view_failed') {
    if (view?.status === 'opening') await ctx.db.patch(view._id, { status: 'failed', failReason: report.reason })
    return
  }
  const { viewId, path, ticket, interactive } = report
  if (view?.status === 'opening' || view?.status === 'ready') {
    if (isSpaceViewPath(path)) return ctx.db.patch(view._id, { status: 'ready', path, ticket, interactive })
    await ctx.db.patch(view._id, { status: 'failed', failReason: 'cua_failed' })
  }
  await queueToBridge(ctx, await getRow(ctx, machineId), { type: 'close_space_view', spaceId, viewId })
}
