/*
 * Takes a shared browser from starting through live and stopping to ended. Mutations here change
 * the rows, and calls to the service go out as scheduled jobs. Ending has two steps: `stopBrowser`
 * marks the row and asks for the session's end, and `browserEnded` counts the last minutes and
 * cleans up once nothing runs any more. Meanwhile a tick every 15 seconds counts use, applies the
 * time limits and repeats a stop that hasn't gone through.
 */
import type { Access } from '@varlo/protocol'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { DAY_MS, MINUTE_MS, SECOND_MS } from '../../lib/durations'
import { refuse } from '../functions/refuse'
import { type LoginsChoice, loginsLoaded, releaseLogins, requireLoginsChoice } from '../savedLogins/using'
import { seal } from '../secrets'
import { clearSurface } from '../surfaces/leaving'
import { watchersOf } from '../surfaces/watching'
import { requireWebAddress } from './addresses'
import { goingBrowserIn, isGoing, openBrowsersOf, sessionOf } from './browsers'
import { isConfigured, type Session } from './service'
import { countMinutes, limitsOf, requireAllowed } from './settings'
import { dropTickets, dropViewers, isSeenByBarred, tellService } from './viewers'

/**
 * Also the unit of counted use: `tend` adds one tick for each watcher, however late it runs.
 */
const TICK_MS = 15 * SECOND_MS
const START_WAIT_MS = 2 * MINUTE_MS
const UNWATCHED_MS = 5 * MINUTE_MS
const CHECK_EVERY_MS = MINUTE_MS
const ENDED_KEPT_MS = 7 * DAY_MS

type Browser = Doc<'browsers'>
type Ending = Pick<Browser, 'endReason' | 'endedBy' | 'failReason'>
type Start = LoginsChoice & { channelId: Id<'channels'>; access: Access; url?: string }

export async function startBrowser(ctx: MutationCtx, starter: Doc<'members'>, start: Start): Promise<Id<'browsers'>> {
  const { teamId, _id: startedBy } = starter
  const { channelId, access } = start
  if (!isConfigured()) refuse('conflict', "Shared browsers aren't set up for this team.")
  const limits = await limitsOf(ctx, teamId)
  requireAllowed(limits, access)
  const url = start.url?.trim() ? requireWebAddress(start.url) : undefined
  // Two starts at the same moment can't both pass: Convex reruns a mutation when what it has read
  // changes before it commits.
  if (await goingBrowserIn(ctx, channelId)) refuse('conflict', 'This channel already has a browser.')
  const open = (await openBrowsersOf(ctx, teamId)).length
  if (open >= limits.maxLive)
    refuse('conflict', `Your team already has ${open} ${open === 1 ? 'browser' : 'browsers'} open.`)
  // Checked before anything is written, but taken only once the browser has an id to take them
  // for.
  const takeLogins = await requireLoginsChoice(ctx, starter, channelId, start)

  // Copied to the row, so a later change of the team's limits leaves this browser's times as they
  // were.
  const { idleMinutes, longestMinutes } = limits
  const browserId = await ctx.db.insert('browsers', {
    ...{ teamId, channelId, startedBy, driver: startedBy, access, idleMinutes, longestMinutes },
    status: 'starting',
    createdAt: Date.now(),
  })
  const { savedLoginId, profile } = await takeLogins(browserId)
  if (savedLoginId) await ctx.db.patch(browserId, { savedLoginId })
  // Scheduled together with the writes: if this mutation throws, neither the row nor the job
  // remains.
  await ctx.scheduler.runAfter(0, internal.browserJobs.start, { browserId, url, idleMinutes, longestMinutes, profile })
  await tickLater(ctx, browserId)
  return browserId
}

/** False when the room has given up on this browser meanwhile: nothing will end its session then. */
export async function sessionStarted(ctx: MutationCtx, browserId: Id<'browsers'>, session: Session, hookHash: string) {
  const browser = await ctx.db.get(browserId)
  if (!browser || browser.status === 'ended') return false
  const now = Date.now()
  await ctx.db.insert('browserSessions', {
    ...{ browserId, ...session, adminToken: seal(session.adminToken), hookHash },
    ...{ watchedAt: now, checkedAt: now, uncountedMs: 0 },
  })
  // Stopped while the service was still starting it. That stop found no session to end, so it is
  // sent now, from the row just inserted, and the browser never goes live.
  if (browser.status === 'stopping') {
    await endSession(ctx, browserId)
  } else {
    await ctx.db.patch(browserId, { status: 'live', liveAt: now })
    await loginsLoaded(ctx, browser, session.sessionId)
  }
  return true
}

/** It counts against the team's limit until the service has let go. */
export async function stopBrowser(ctx: MutationCtx, browser: Browser, ending: Ending): Promise<void> {
  // A second stop changes nothing, so the first reason stands.
  if (!isGoing(browser)) return
  await ctx.db.patch(browser._id, { status: 'stopping', ...ending })
  await clearSurface(ctx, browser._id)
  await endSession(ctx, browser._id)
}

/** The service runs nothing for it. `ending` counts unless the room had a reason of its own. */
export async function browserEnded(ctx: MutationCtx, browserId: Id<'browsers'>, ending: Ending = {}): Promise<void> {
  const browser = await ctx.db.get(browserId)
  if (!browser || browser.status === 'ended') return
  // `isGoing` looks at the row as read above, before this patch. For a stopping browser it is
  // false, and spreading false adds nothing.
  await ctx.db.patch(browserId, { status: 'ended', endedAt: Date.now(), ...(isGoing(browser) && ending) })
  const session = await sessionOf(ctx, browserId)
  // The rest since the last check is rounded up: 45,000 ms count as one minute, and 0 as none.
  if (session) await countMinutes(ctx, browser.teamId, Math.ceil(session.uncountedMs / MINUTE_MS))
  if (session) await ctx.db.delete(session._id)
  await clearSurface(ctx, browserId)
  await dropViewers(ctx, browserId)
  await releaseLogins(ctx, browser)
  await ctx.scheduler.runAfter(ENDED_KEPT_MS, internal.browserJobs.forget, { rowId: browserId })
}

/** The room sees no input, so it can only guess why the service has ended a session. */
export async function sessionLost(ctx: MutationCtx, browserId: Id<'browsers'>): Promise<void> {
  // With an idle limit of 10 minutes, a session lost after 12 live minutes is put down to idling.
  // After 4 minutes it can't have idled that long, so it counts as timed out.
  const { liveAt = Date.now(), idleMinutes = 0 } = (await ctx.db.get(browserId)) ?? {}
  await browserEnded(ctx, browserId, {
    endReason: Date.now() - liveAt >= idleMinutes * MINUTE_MS ? 'idle' : 'timed_out',
  })
}

export async function tick(ctx: MutationCtx, browserId: Id<'browsers'>): Promise<void> {
  const browser = await ctx.db.get(browserId)
  if (!browser || browser.status === 'ended') return
  // The chain of ticks breaks only at the return above. A stopping browser needs them too, or a
  // lost stop would never be repeated.
  await tickLater(ctx, browserId)
  const session = await sessionOf(ctx, browserId)
  if (session) return browser.status === 'live' ? tend(ctx, browser, session) : endSession(ctx, browserId)
  // No session yet: it is still starting, or was stopped before it had one. After two minutes it
  // is given up, and a late `sessionStarted` gets false.
  if (Date.now() < browser.createdAt + START_WAIT_MS) return
  await browserEnded(ctx, browserId, { endReason: 'failed', failReason: "Hyperbeam didn't answer." })
}

async function tend(ctx: MutationCtx, browser: Browser, session: Doc<'browserSessions'>): Promise<void> {
  const { _id: browserId, liveAt = 0, longestMinutes } = browser
  const now = Date.now()
  const watching = (await watchersOf(ctx, browserId)).length
  const watchedAt = watching > 0 ? now : session.watchedAt
  // This is time per watcher, not clock time. With 45,000 ms uncounted and two watchers it comes
  // to 75,000; if a check is due, one minute is counted and 15,000 ms stay for later. Between
  // checks everything stays uncounted, which spares the team's monthly row a write at each tick.
  const usedMs = session.uncountedMs + watching * TICK_MS
  const isCheckDue = now >= session.checkedAt + CHECK_EVERY_MS
  const minutes = isCheckDue ? Math.floor(usedMs / MINUTE_MS) : 0
  await countMinutes(ctx, browser.teamId, minutes)
  const checkedAt = isCheckDue ? now : session.checkedAt
  await ctx.db.patch(session._id, { watchedAt, checkedAt, uncountedMs: usedMs - minutes * MINUTE_MS })

  // The stops come after the patch, so that `browserEnded` finds the use of this last tick in the
  // session.
  if (now >= liveAt + longestMinutes * MINUTE_MS) return stopBrowser(ctx, browser, { endReason: 'longest_session' })
  if (now >= watchedAt + UNWATCHED_MS) return stopBrowser(ctx, browser, { endReason: 'nobody_connected' })
  // Ending the session for everyone is the last resort when one person can't be put out.
  if (await isSeenByBarred(ctx, browserId)) return stopBrowser(ctx, browser, { endReason: 'ended' })
  await dropTickets(ctx, browserId, now)
  // Picks up changes that an earlier action couldn't get through.
  await tellService(ctx, browserId)
  if (isCheckDue)
    await ctx.scheduler.runAfter(0, internal.browserJobs.check, { browserId, sessionId: session.sessionId })
}

/** One that is still starting has no session yet: `sessionStarted` comes back here. */
async function endSession(ctx: MutationCtx, browserId: Id<'browsers'>): Promise<void> {
  const session = await sessionOf(ctx, browserId)
  if (session) await ctx.scheduler.runAfter(0, internal.browserJobs.stop, { browserId, sessionId: session.sessionId })
}

async function tickLater(ctx: MutationCtx, browserId: Id<'browsers'>): Promise<void> {
  await ctx.scheduler.runAfter(TICK_MS, internal.browserJobs.tick, { browserId })
}
