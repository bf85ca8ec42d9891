import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { queueToBridge } from '../bridge/inbox'
import type { Callers } from '../functions/realms'
import { named } from '../members/memberRefs'
import { getMember, MAX_MEMBERS } from '../members/members'
import { getRow } from '../rows'
import { recordWatching, stopWatching } from '../surfaces/watching'
import { findSpace, MAX_SPACES, requireRunning, type Space } from './spaces'

type View = Doc<'spaceViews'>
type Caller = Callers['team']

export interface ViewGrant extends Pick<View, 'status' | 'interactive' | 'failReason' | 'closedReason'> {
  /** Where its page may be loaded, in the order to try. Empty unless it is ready. */
  urls: string[]
}

export async function openViewOf(ctx: MutationCtx & Caller, space: Space): Promise<void> {
  const member = ctx.caller
  requireRunning(space)
  const earlier = await findView(ctx, space._id, member._id)
  if (earlier) await dropView(ctx, earlier)
  const grant = { spaceId: space._id, interactive: space.driver === member._id && mayGiveInput(ctx) }
  const viewId = await ctx.db.insert('spaceViews', { ...grant, memberId: member._id, status: 'opening' })
  await recordWatching(ctx, member._id, space._id)
  const machine = await getRow(ctx, space.machineId)
  await queueToBridge(ctx, machine, { ...grant, type: 'open_space_view', viewId, viewer: named(member) })
}

export async function closeViewOf(ctx: MutationCtx, memberId: Id<'members'>, spaceId: Id<'spaces'>): Promise<void> {
  const view = await findView(ctx, spaceId, memberId)
  if (view) await dropView(ctx, view)
  await stopWatching(ctx, memberId, spaceId)
}

/** Its path and ticket are the right to see the screen, so only the member whose grant it is may be given this. */
export async function showGrant(ctx: QueryCtx & Caller, space: Space): Promise<ViewGrant | null> {
  const view = await findView(ctx, space._id, ctx.caller._id)
  if (!view || (view.interactive && !mayGiveInput(ctx))) return null
  const { status, interactive, failReason, closedReason, path, ticket = '' } = view
  const urls = space.gateway.map((address) => `${address}${path}#ticket=${encodeURIComponent(ticket)}`)
  return { status, interactive, failReason, closedReason, urls: status === 'ready' ? urls : [] }
}

/** The grants stay, so that their windows learn why. */
export async function closeViews(
  ctx: MutationCtx,
  spaceId: Id<'spaces'>,
  closedReason: string,
  isMeant: (view: View) => boolean = () => true,
): Promise<void> {
  for (const view of (await viewsOf(ctx, spaceId)).filter(isMeant)) {
    await tellBridgeToClose(ctx, view)
    await ctx.db.patch(view._id, { status: 'closed', closedReason, path: undefined, ticket: undefined })
  }
}

/** The Space has ended, and its bridge closes all its views with it. */
export async function forgetViews(ctx: MutationCtx, spaceId: Id<'spaces'>): Promise<void> {
  for (const view of await viewsOf(ctx, spaceId)) await ctx.db.delete(view._id)
}

/** Of a key that was taken away. */
export async function closeViewsOf(ctx: MutationCtx, memberId: Id<'members'>): Promise<void> {
  for (const { spaceId } of await viewsHeldBy(ctx, memberId)) await closeViewOf(ctx, memberId, spaceId)
}

/** The screen doesn't pass through the room: whoever may no longer see a Space must be cut off at its gateway. */
export async function closeBarredViews(ctx: MutationCtx, of: { spaceId: Id<'spaces'> } | { memberId: Id<'members'> }) {
  const views = await ('spaceId' in of ? viewsOf(ctx, of.spaceId) : viewsHeldBy(ctx, of.memberId))
  for (const { memberId, spaceId } of views) {
    const member = await getMember(ctx, memberId)
    const isBarred = member.removedAt !== undefined || !(await findSpace(ctx, member, spaceId))
    if (isBarred) await closeViewOf(ctx, memberId, spaceId)
  }
}

/** A window that went without a word leaves no way in behind. */
export async function spaceWatcherLeft(ctx: MutationCtx, { memberId, surface }: Doc<'watchers'>): Promise<void> {
  const spaceId = ctx.db.normalizeId('spaces', surface)
  if (spaceId) await closeViewOf(ctx, memberId, spaceId)
}

/** Any key may watch. With a view that takes input, one that only reads would drive the desktop. */
function mayGiveInput({ credential }: Caller): boolean {
  return credential.kind !== 'agentKey' || credential.key.scopes.includes('spaces.drive')
}

async function dropView(ctx: MutationCtx, view: View): Promise<void> {
  await tellBridgeToClose(ctx, view)
  await ctx.db.delete(view._id)
}

async function tellBridgeToClose(ctx: MutationCtx, { _id: viewId, spaceId, status }: View): Promise<void> {
  if (status !== 'opening' && status !== 'ready') return
  const machine = await getRow(ctx, (await getRow(ctx, spaceId)).machineId)
  await queueToBridge(ctx, machine, { type: 'close_space_view', spaceId, viewId })
}

function findView(ctx: QueryCtx, spaceId: Id<'spaces'>, memberId: Id<'members'>): Promise<View | null> {
  return ctx.db
    .query('spaceViews')
    .withIndex('by_space_member', (q) => q.eq('spaceId', spaceId).eq('memberId', memberId))
    .first()
}

function viewsOf(ctx: QueryCtx, spaceId: Id<'spaces'>): Promise<View[]> {
  return ctx.db
    .query('spaceViews')
    .withIndex('by_space_member', (q) => q.eq('spaceId', spaceId))
    .take(MAX_MEMBERS)
}

function viewsHeldBy(ctx: QueryCtx, memberId: Id<'members'>): Promise<View[]> {
  return ctx.db
    .query('spaceViews')
    .withIndex('by_member', (q) => q.eq('memberId', memberId))
    .take(5 * MAX_SPACES)
}
