import { oneOf } from '@varlo/protocol'
import { v } from 'convex/values'
import { internal } from './_generated/api'
import { internalAction, internalMutation, internalQuery } from './_generated/server'
import { forService, sessionOf } from './model/browsers/browsers'
import * as lifecycle from './model/browsers/lifecycle'
import * as service from './model/browsers/service'
import * as viewers from './model/browsers/viewers'
import { hashSecret, newSecret } from './model/secrets'

// After these, the browser's timer goes on trying.
const RETRY_WAITS_MS = [100, 400, 1_500, 5_000]

const browserId = v.id('browsers')
const sessionId = v.string()
const vSession = v.object({ sessionId, embedUrl: v.string(), adminToken: v.string() })

export const start = internalAction({
  args: {
    browserId,
    url: v.optional(v.string()),
    idleMinutes: v.number(),
    longestMinutes: v.number(),
    profile: v.optional(v.union(v.string(), v.literal(true))),
  },
  handler: async (ctx, { browserId, ...plan }): Promise<void> => {
    const bearer = newSecret()
    const session = await service.startSession(plan, bearer).catch(serviceError)
    if (session instanceof Error) {
      return void (await ctx.runMutation(internal.browserJobs.failed, { browserId, failReason: session.message }))
    }
    const started = { browserId, session, hookHash: hashSecret(bearer) }
    if (!(await ctx.runMutation(internal.browserJobs.started, started))) await service.endSession(session.sessionId)
  },
})

export const started = internalMutation({
  args: { browserId, session: vSession, hookHash: v.string() },
  handler: (ctx, args): Promise<boolean> => lifecycle.sessionStarted(ctx, args.browserId, args.session, args.hookHash),
})

export const failed = internalMutation({
  args: { browserId, failReason: v.string() },
  handler: (ctx, { browserId, failReason }): Promise<void> =>
    lifecycle.browserEnded(ctx, browserId, { endReason: 'failed', failReason }),
})

export const tick = internalMutation({
  args: { browserId },
  handler: (ctx, { browserId }): Promise<void> => lifecycle.tick(ctx, browserId),
})

export const check = internalAction({
  args: { browserId, sessionId },
  handler: async (ctx, { browserId, sessionId }): Promise<void> => {
    const isAlive = await service.isSessionAlive(sessionId).catch(serviceError)
    if (isAlive === false) await ctx.runMutation(internal.browserJobs.gone, { browserId })
  },
})

export const stop = internalAction({
  args: { browserId, sessionId },
  handler: async (ctx, { browserId, sessionId }): Promise<void> => {
    const failure = await service.endSession(sessionId).catch(serviceError)
    if (!failure) await ctx.runMutation(internal.browserJobs.gone, { browserId })
  },
})

export const gone = internalMutation({
  args: { browserId },
  handler: (ctx, { browserId }): Promise<void> => lifecycle.sessionLost(ctx, browserId),
})

export const admit = internalMutation({
  args: { bearer: v.string(), ticket: v.string(), serviceUserId: v.string() },
  handler: (ctx, args): Promise<boolean> => viewers.admitViewer(ctx, args.bearer, args.ticket, args.serviceUserId),
})

export const setPermissions = internalAction({
  args: { browserId, tries: v.optional(v.number()) },
  handler: async (ctx, { browserId, tries = 0 }): Promise<void> => {
    const due = await ctx.runMutation(internal.browserJobs.takeChanges, { browserId })
    if (!due) return
    const outcomes = await applyChanges(due.session, due.changes)
    await ctx.runMutation(internal.browserJobs.permissionsSet, { browserId, outcomes, tries })
  },
})

export const takeChanges = internalMutation({
  args: { browserId },
  handler: (ctx, { browserId }): Promise<{ session: service.Session; changes: viewers.ViewerChange[] } | null> =>
    viewers.takeChanges(ctx, browserId),
})

export const permissionsSet = internalMutation({
  args: {
    browserId,
    outcomes: v.array(
      v.object({
        viewerId: v.id('browserViewers'),
        change: oneOf('on', 'off', 'remove'),
        outcome: oneOf('done', 'unknown_viewer', 'failed'),
      }),
    ),
    tries: v.number(),
  },
  handler: async (ctx, { browserId, outcomes, tries }): Promise<void> => {
    // Control may have moved on meanwhile.
    if (await viewers.noteOutcomes(ctx, browserId, outcomes)) return viewers.tellService(ctx, browserId)
    const waitMs = RETRY_WAITS_MS[tries]
    if (waitMs)
      await ctx.scheduler.runAfter(waitMs, internal.browserJobs.setPermissions, { browserId, tries: tries + 1 })
  },
})

export const open = internalAction({
  args: { browserId, url: v.string() },
  handler: async (ctx, { browserId, url }): Promise<void> => {
    const session = await ctx.runQuery(internal.browserJobs.session, { browserId })
    if (session) await service.openInSession(session, url)
  },
})

export const session = internalQuery({
  args: { browserId },
  handler: async (ctx, { browserId }): Promise<service.Session | null> => {
    const row = await sessionOf(ctx, browserId)
    return row && forService(row)
  },
})

/** For rows that were only kept to be looked at for a while. */
export const forget = internalMutation({
  args: { rowId: v.union(browserId, v.id('browserMinutes'), v.id('savedLogins')) },
  handler: async (ctx, { rowId }): Promise<void> => {
    if (await ctx.db.get(rowId)) await ctx.db.delete(rowId)
  },
})

/** Control is given once it has been taken. Someone who can't be put out yet holds nobody up: they only watch. */
async function applyChanges(session: service.Session, due: viewers.ViewerChange[]): Promise<viewers.ViewerOutcome[]> {
  const apply = async (viewer: viewers.ViewerChange, ask: Promise<boolean>) => ({
    viewer,
    outcome: await ask.then(
      (isKnown) => (isKnown ? ('done' as const) : ('unknown_viewer' as const)),
      () => 'failed' as const,
    ),
  })
  const setControl = (viewer: viewers.ViewerChange) =>
    apply(viewer, service.setControl(session, viewer.serviceUserId, viewer.change === 'on'))

  const taken = await Promise.all(due.filter(({ change }) => change !== 'on').map(setControl))
  const isFree = taken.every(({ outcome }) => outcome !== 'failed')
  const applied = await Promise.all([
    ...taken.map(({ viewer, outcome }) =>
      viewer.change === 'remove' && outcome === 'done'
        ? apply(viewer, service.removeViewer(session, viewer.serviceUserId))
        : { viewer, outcome },
    ),
    ...due.filter(({ change }) => isFree && change === 'on').map(setControl),
  ])
  return applied.map(({ viewer: { viewerId, change }, outcome }) => ({ viewerId, change, outcome }))
}

function serviceError(error: unknown): service.ServiceError {
  if (error instanceof service.ServiceError) return error
  throw error
}
