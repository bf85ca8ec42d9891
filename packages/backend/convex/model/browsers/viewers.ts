/*
 * Lets people into a running session and keeps the service's permissions in line with the room's.
 * `joinBrowser` hands out a ticket, the service brings it back to `admitViewer`, and each admitted
 * connection gets a row that notes the control the service has given it. Changes in the room only
 * write rows and call `tellService`. The scheduled job then takes the differences from
 * `takeChanges` and reports to `noteOutcomes`, while `busyUntil` on the session holds off a second
 * one.
 */
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MINUTE_MS, SECOND_MS } from '../../lib/durations'
import { canRead, getChannel } from '../channels/access'
import { refuse } from '../functions/refuse'
import { hashSecret, newSecret } from '../secrets'
import { recordWatching } from '../surfaces/watching'
import { forService, sessionOf } from './browsers'
import type { Session } from './service'

const TICKET_LIFE_MS = 2 * MINUTE_MS
const MAX_TICKETS = 1_000
const MAX_VIEWERS = 2_000
const MAX_CONNECTIONS_EACH = 8
// Longer than an action can take for its calls to the service.
const BUSY_MS = 70 * SECOND_MS
// The service may know a viewer only some time after it has asked about them.
const ARRIVAL_MS = 15 * SECOND_MS
const CUT_OFF_WAIT_MS = 30 * SECOND_MS

type Viewer = Doc<'browserViewers'>

export interface ViewerChange {
  viewerId: Id<'browserViewers'>
  serviceUserId: string
  change: 'on' | 'off' | 'remove'
}

export interface ViewerOutcome extends Pick<ViewerChange, 'viewerId' | 'change'> {
  outcome: 'done' | 'unknown_viewer' | 'failed'
}

export async function joinBrowser(ctx: MutationCtx, memberId: Id<'members'>, browserId: Id<'browsers'>) {
  const { embedUrl } = (await sessionOf(ctx, browserId)) ?? refuse('conflict', 'This browser has ended.')
  const ticket = newSecret()
  const expiresAt = Date.now() + TICKET_LIFE_MS
  // The table gets only the hash; the ticket itself goes to the caller and can't be looked up
  // again.
  await ctx.db.insert('browserTickets', { hash: hashSecret(ticket), browserId, memberId, expiresAt })
  await recordWatching(ctx, memberId, browserId)
  return { embedUrl, ticket }
}

/** The service's question about someone who connects. */
export async function admitViewer(ctx: MutationCtx, bearer: string, text: string, serviceUserId: string) {
  const ticket = await ctx.db
    .query('browserTickets')
    .withIndex('by_hash', (q) => q.eq('hash', hashSecret(text)))
    .first()
  // The bearer has to match the session of the ticket's own browser, so one browser's bearer can't
  // admit anyone to another. A wrong bearer leaves the ticket unspent.
  if (!ticket || (await sessionOf(ctx, ticket.browserId))?.hookHash !== hashSecret(bearer)) return false
  // Spent from here on, even if a check below refuses: returning false keeps the deletion, where
  // throwing would undo it.
  await ctx.db.delete(ticket._id)
  const { browserId, memberId, expiresAt } = ticket
  const browser = await ctx.db.get(browserId)
  if (browser?.status !== 'live' || expiresAt <= Date.now()) return false
  // They may have lost the channel since the ticket was handed out.
  if (!(await canRead(ctx, memberId, await getChannel(ctx, browser.channelId)))) return false

  const viewers = await viewersOf(ctx, browserId)
  if (viewers.length >= MAX_VIEWERS) return false
  const own = viewers.filter((viewer) => viewer.memberId === memberId && !viewer.isCutOff)
  // Makes room for the new connection. With eight of their own, `slice(0, -7)` picks the oldest
  // one; seven stay, and the new one makes eight again. With seven or fewer it picks none.
  for (const oldest of own.slice(0, 1 - MAX_CONNECTIONS_EACH)) await ctx.db.patch(oldest._id, { isCutOff: true })
  // Starts as off because `startSession` disables control by default. If this is the driver,
  // `tellService` finds the difference at once.
  await ctx.db.insert('browserViewers', { browserId, memberId, serviceUserId, control: 'off' })
  await tellService(ctx, browserId)
  return true
}

export async function cutOff(ctx: MutationCtx, memberId: Id<'members'>, browserId: Id<'browsers'>): Promise<void> {
  // Unused tickets go too, or one could still open a new connection.
  for (const ticket of await ticketsOf(ctx, browserId, Number.POSITIVE_INFINITY)) {
    if (ticket.memberId === memberId) await ctx.db.delete(ticket._id)
  }
  for (const viewer of await viewersOf(ctx, browserId)) {
    // `isCutOff` asks for the removal, and `barredAt` starts the wait in `isSeenByBarred`. A
    // connection cut off for being one too many gets no `barredAt`, so it can't bring the browser
    // down.
    if (viewer.memberId === memberId) await ctx.db.patch(viewer._id, { isCutOff: true, barredAt: Date.now() })
  }
  await tellService(ctx, browserId)
}

/** Someone who may not see the browser goes on seeing it: the service doesn't put them out. */
export async function isSeenByBarred(ctx: QueryCtx, browserId: Id<'browsers'>): Promise<boolean> {
  const since = Date.now() - CUT_OFF_WAIT_MS
  return (await viewersOf(ctx, browserId)).some(({ barredAt }) => barredAt !== undefined && barredAt <= since)
}

/** Has an action set the service's permissions, if they differ from the room's. */
export async function tellService(ctx: MutationCtx, browserId: Id<'browsers'>): Promise<void> {
  if ((await dueChanges(ctx, browserId)).length === 0) return
  // The job gets no list of changes: `takeChanges` works them out when it runs, so it goes by
  // whoever drives by then.
  await ctx.scheduler.runAfter(0, internal.browserJobs.setPermissions, { browserId })
}

/** Nothing while another action is at it: two could overtake each other, and leave the former driver in control. */
export async function takeChanges(ctx: MutationCtx, browserId: Id<'browsers'>) {
  const session = await sessionOf(ctx, browserId)
  const changes = await dueChanges(ctx, browserId)
  // A time in the past counts as free, so an action that never reports back blocks the next for 70
  // seconds at most.
  if (!session || changes.length === 0 || (session.busyUntil ?? 0) > Date.now()) return null
  await ctx.db.patch(session._id, { busyUntil: Date.now() + BUSY_MS })
  // An answer may get lost after the service has acted.
  for (const { viewerId } of changes) await ctx.db.patch(viewerId, { control: 'unsure' })
  return { session: forService(session), changes } satisfies { session: Session; changes: ViewerChange[] }
}

/** True when all went through. */
export async function noteOutcomes(ctx: MutationCtx, browserId: Id<'browsers'>, outcomes: ViewerOutcome[]) {
  const session = await sessionOf(ctx, browserId)
  if (!session) return true
  // Freed whatever the outcomes are, so that another action can take up what failed.
  await ctx.db.patch(session._id, { busyUntil: undefined })
  let isSettled = true
  for (const { viewerId, change, outcome } of outcomes) {
    const viewer = await ctx.db.get(viewerId)
    if (!viewer) continue
    // Within 15 seconds of being admitted, an unknown viewer may still be on the way. They arrive
    // without control, so off can be noted as done, while on and remove stay due. Later on,
    // unknown means gone, and the row is deleted.
    const mayStillArrive = outcome === 'unknown_viewer' && Date.now() < viewer._creationTime + ARRIVAL_MS
    if (mayStillArrive && change === 'off') await ctx.db.patch(viewerId, { control: 'off' })
    else if (outcome === 'failed' || mayStillArrive) isSettled = false
    else if (change === 'remove' || outcome === 'unknown_viewer') await ctx.db.delete(viewerId)
    else await ctx.db.patch(viewerId, { control: change })
  }
  return isSettled
}

export async function dropTickets(ctx: MutationCtx, browserId: Id<'browsers'>, expiredBy: number): Promise<void> {
  for (const ticket of await ticketsOf(ctx, browserId, expiredBy)) await ctx.db.delete(ticket._id)
}

export async function dropViewers(ctx: MutationCtx, browserId: Id<'browsers'>): Promise<void> {
  // Tickets live two minutes, so none issued up to now expires after this bound.
  await dropTickets(ctx, browserId, Date.now() + TICKET_LIFE_MS)
  for (const viewer of await viewersOf(ctx, browserId)) await ctx.db.delete(viewer._id)
}

async function dueChanges(ctx: QueryCtx, browserId: Id<'browsers'>): Promise<ViewerChange[]> {
  const browser = await ctx.db.get(browserId)
  // Once a browser is stopping, the end of its session puts everyone out, so single permissions no
  // longer matter.
  if (browser?.status !== 'live') return []
  return (await viewersOf(ctx, browserId)).flatMap(({ _id: viewerId, serviceUserId, memberId, control, isCutOff }) => {
    // `remove` is never a stored control and `unsure` never a change, so neither can match.
    // Someone cut off stays due until their row is deleted, and someone whose answer got lost is
    // due again.
    const change = isCutOff ? 'remove' : memberId === browser.driver ? 'on' : 'off'
    return change === control ? [] : [{ viewerId, serviceUserId, change }]
  })
}

function ticketsOf(ctx: QueryCtx, browserId: Id<'browsers'>, expiredBy: number) {
  return ctx.db
    .query('browserTickets')
    .withIndex('by_browser_expiry', (q) => q.eq('browserId', browserId).lte('expiresAt', expiredBy))
    .take(MAX_TICKETS)
}

/**
 * Rows come in order of creation, which `admitViewer` needs to find the oldest connections.
 */
function viewersOf(ctx: QueryCtx, browserId: Id<'browsers'>): Promise<Viewer[]> {
  return ctx.db
    .query('browserViewers')
    .withIndex('by_browser', (q) => q.eq('browserId', browserId))
    .take(MAX_VIEWERS)
}
