/*
 * Looks up browser rows and shapes them for callers and for the service. The functions that take a
 * caller build on each other: the channel must be readable first, and `requireLive` then looks at
 * the status. Those that take a bare id check no permission, so whoever calls them has to.
 */
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { readableChannel, refuseNotFound } from '../channels/access'
import { refuse } from '../functions/refuse'
import { memberReader } from '../members/memberRefs'
import { findRow } from '../rows'
import { showKeeping } from '../savedLogins/savedLogins'
import { unseal } from '../secrets'
import { watchersOf } from '../surfaces/watching'
import type { Session } from './service'

/**
 * Caps the read in `openBrowsersOf` and is also the highest `maxLive` a team can save, so a full
 * team still fits in one read.
 */
export const MOST_LIVE = 10

type Browser = Doc<'browsers'>
type Calling = QueryCtx & { caller: Doc<'members'> }

/** Nothing also for one in a channel that the caller can't see. */
export async function findBrowser(ctx: Calling, browserId: string): Promise<Browser | null> {
  const browser = await findRow(ctx, 'browsers', browserId)
  return browser && (await readableChannel(ctx, ctx.caller, browser.channelId)) && browser
}

/**
 * A missing browser and a hidden one get the same refusal, so the answer doesn't tell the caller
 * which it was.
 */
export async function requireBrowser(ctx: Calling, browserId: string): Promise<Browser> {
  return (await findBrowser(ctx, browserId)) ?? refuseNotFound()
}

export async function requireLive(ctx: Calling, browserId: string): Promise<Browser> {
  const browser = await requireBrowser(ctx, browserId)
  return browser.status === 'live' ? browser : refuse('conflict', 'This browser has ended.')
}

export function isGoing({ status }: Browser): boolean {
  return status === 'starting' || status === 'live'
}

export async function goingBrowserIn(ctx: QueryCtx, channelId: Id<'channels'>): Promise<Browser | null> {
  const withStatus = (status: Browser['status']) =>
    ctx.db
      .query('browsers')
      .withIndex('by_channel_status', (q) => q.eq('channelId', channelId).eq('status', status))
      .first()
  // A live browser wins over a starting one; stopping and ended ones count as none.
  return (await withStatus('live')) ?? withStatus('starting')
}

/** Those that the service still runs: stopping ones too. */
export function openBrowsersOf(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Browser[]> {
  // `endedAt` stays unset until `browserEnded` writes it, and the index finds such rows under
  // undefined.
  return ctx.db
    .query('browsers')
    .withIndex('by_team_ended', (q) => q.eq('teamId', teamId).eq('endedAt', undefined))
    .take(MOST_LIVE)
}

export function sessionOf(ctx: QueryCtx, browserId: Id<'browsers'>) {
  return ctx.db
    .query('browserSessions')
    .withIndex('by_browser', (q) => q.eq('browserId', browserId))
    .first()
}

/**
 * The row holds the token sealed, while calls to the service need it open.
 */
export function forService({ sessionId, embedUrl, adminToken }: Doc<'browserSessions'>): Session {
  return { sessionId, embedUrl, adminToken: unseal(adminToken) }
}

export async function showBrowser(ctx: QueryCtx, browser: Browser) {
  const { _id: browserId, channelId, status, access, loweredFrom, idleMinutes, longestMinutes } = browser
  const readMember = memberReader(ctx)
  // The saved login may have been deleted since: `get` gives null then, and the answer leaves it
  // out.
  const savedLogin = browser.savedLoginId && (await ctx.db.get(browser.savedLoginId))
  return {
    browserId,
    channelId,
    status,
    startedBy: await readMember(browser.startedBy),
    driver: await readMember(browser.driver),
    access,
    loweredFrom,
    watching: await Promise.all((await watchersOf(ctx, browserId)).map(({ memberId }) => readMember(memberId))),
    idleMinutes,
    longestMinutes,
    savedLogin: savedLogin ? showKeeping(savedLogin) : undefined,
    endReason: browser.endReason,
    endedBy: browser.endedBy && (await readMember(browser.endedBy)),
    failReason: browser.failReason,
  }
}
