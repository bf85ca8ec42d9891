/*
 * Decides who drives a browser and how open it is. Taking and passing control both go through
 * `requireMayDrive` and end in `setDriver`, which tells the service. Changes of access end in
 * `writeAccess`, whether they come from the starter, an admin or the team's limit. Levels are
 * compared by `accessRank`, where a higher rank is more open.
 */
import { type Access, accessRank } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { isBelowDrive } from '../../lib/machineRules'
import { getChannel, isIn } from '../channels/access'
import { refuse } from '../functions/refuse'
import { getMember, isAdmin } from '../members/members'
import { addWheelRequest, dropWheelRequests, requireDriver, showWheelRequests } from '../surfaces/control'
import { openBrowsersOf } from './browsers'
import { limitsOf, requireAllowed } from './settings'
import { tellService } from './viewers'

type Browser = Doc<'browsers'>
type Member = Doc<'members'>

export async function takeControl(ctx: MutationCtx, member: Member, browser: Browser): Promise<void> {
  // At Ask for control everyone asks, the starter too.
  if (browser.access === 'drive' || browser.driver === member._id) return requireDriver(ctx, member, browser)
  // Whoever gets here isn't driving, and the level isn't drive: below it only the starter passes,
  // above it everyone does.
  await requireMayDrive(ctx, member, browser)
  await setDriver(ctx, browser, member._id)
}

export async function askForControl(ctx: MutationCtx, member: Member, browser: Browser): Promise<void> {
  // The driver has nobody to ask, so this does nothing for them.
  if (browser.driver !== member._id) await addWheelRequest(ctx, member, browser)
}

/** Those that `member` has to answer. */
export async function requestsWaitingOn(ctx: QueryCtx, member: Member) {
  // The open list also holds starting and stopping browsers, where there is no control to hand
  // over.
  const driven = (await openBrowsersOf(ctx, member.teamId)).filter(
    ({ status, driver }) => status === 'live' && driver === member._id,
  )
  const waiting = await Promise.all(
    driven.map(async ({ _id, channelId }) =>
      (await showWheelRequests(ctx, _id)).map((request) => ({ ...request, channelId })),
    ),
  )
  return waiting.flat()
}

export async function passControl(ctx: MutationCtx, member: Member, browser: Browser, to: Member): Promise<void> {
  await requireDriver(ctx, member, browser)
  if (to._id === member._id) return
  const isThere = await isIn(ctx, to, await getChannel(ctx, browser.channelId))
  if (!isThere) refuse('forbidden', `${to.name} isn't in this conversation.`)
  // The level binds the receiver too: below drive, a driver can pass control only to the starter.
  await requireMayDrive(ctx, to, browser)
  await setDriver(ctx, browser, to._id)
}

/**
 * Checks nothing, so callers must have settled that this member may drive. The new driver is
 * written before `tellService`, which compares the viewers with the stored row.
 */
export async function setDriver(ctx: MutationCtx, { _id: browserId }: Browser, driver: Id<'members'>): Promise<void> {
  await ctx.db.patch(browserId, { driver })
  await dropWheelRequests(ctx, browserId)
  await tellService(ctx, browserId)
}

/** Its starter sets any level that the team allows; an admin only lowers it. The driver stays. */
export async function chooseAccess(ctx: MutationCtx, member: Member, browser: Browser, access: Access): Promise<void> {
  // The starter's own choice clears `loweredFrom`, so that field stands only while someone else's
  // lowering does.
  if (browser.startedBy === member._id) {
    requireAllowed(await limitsOf(ctx, browser.teamId), access)
    return writeAccess(ctx, browser, { access, loweredFrom: undefined })
  }
  if (!(await isAdmin(ctx, member))) refuse('forbidden', 'Only whoever started this browser can change its access.')
  if (accessRank(access) > accessRank(browser.access)) {
    refuse('forbidden', 'Only whoever started this browser can open it up. An admin can lower it.')
  }
  await keepWithin(ctx, browser, access)
}

export async function keepBrowsersWithin(ctx: MutationCtx, teamId: Id<'teams'>, mostOpen: Access): Promise<void> {
  for (const browser of await openBrowsersOf(ctx, teamId)) await keepWithin(ctx, browser, mostOpen)
}

async function keepWithin(ctx: MutationCtx, browser: Browser, access: Access): Promise<void> {
  if (accessRank(browser.access) <= accessRank(access)) return
  // Lowered from rank 3 to 2 and later to 1, a browser still records the level of rank 3.
  await writeAccess(ctx, browser, { access, loweredFrom: browser.loweredFrom ?? browser.access })
}

async function writeAccess(ctx: MutationCtx, browser: Browser, fields: Pick<Browser, 'access' | 'loweredFrom'>) {
  await ctx.db.patch(browser._id, fields)
  // Below drive, control can only go to the starter, so the waiting requests are dropped.
  if (isBelowDrive(fields.access)) await dropWheelRequests(ctx, browser._id)
}

async function requireMayDrive(ctx: MutationCtx, member: Member, { access, startedBy }: Browser): Promise<void> {
  if (!isBelowDrive(access) || member._id === startedBy) return
  refuse('forbidden', `Only ${(await getMember(ctx, startedBy)).name} can take control at this access level.`)
}
