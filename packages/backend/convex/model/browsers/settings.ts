/*
 * Keeps each team's limits for shared browsers and its count of minutes used. A team that has
 * saved nothing gets the defaults, and `saveLimits` checks the ranges before it writes. Minutes go
 * into one row for each month, which is scheduled for removal as the next month begins.
 */
import { type Access, accessRank } from '@varlo/protocol'
import type { ObjectType } from 'convex/values'
import { internal } from '../../_generated/api'
import type { Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { ACCESS_META } from '../../lib/accessWords'
import { refuse } from '../functions/refuse'
import { MOST_LIVE, openBrowsersOf } from './browsers'
import { isConfigured, KEY_SETTING } from './service'
import type { browserLimits } from './tables'

type Limits = ObjectType<typeof browserLimits>

const DEFAULTS: Limits = { mostOpenAccess: 'open', maxLive: 2, idleMinutes: 10, longestMinutes: 120 }
/**
 * `saveLimits` enforces these and `showSettings` hands them out, so a change here reaches both.
 */
const RANGES = {
  maxLive: { min: 1, max: MOST_LIVE },
  idleMinutes: { min: 1, max: 60 },
  longestMinutes: { min: 10, max: 480 },
}

export async function limitsOf(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Limits> {
  const { mostOpenAccess, maxLive, idleMinutes, longestMinutes } = (await findSettings(ctx, teamId)) ?? DEFAULTS
  // Picked by name, so that the row's id and team don't end up in what `showSettings` returns.
  return { mostOpenAccess, maxLive, idleMinutes, longestMinutes }
}

export function requireAllowed({ mostOpenAccess }: Limits, access: Access): void {
  if (accessRank(access) <= accessRank(mostOpenAccess)) return
  refuse('forbidden', `This team allows shared browsers at most ${ACCESS_META[mostOpenAccess].label}.`)
}

export async function showSettings(ctx: QueryCtx, teamId: Id<'teams'>) {
  return {
    configured: isConfigured(),
    envVar: KEY_SETTING,
    ...(await limitsOf(ctx, teamId)),
    limits: RANGES,
    live: (await openBrowsersOf(ctx, teamId)).length,
    minutesThisMonth: (await findMinutes(ctx, teamId))?.minutes ?? 0,
  }
}

export async function saveLimits(ctx: MutationCtx, teamId: Id<'teams'>, limits: Limits): Promise<void> {
  for (const name of ['maxLive', 'idleMinutes', 'longestMinutes'] as const) {
    const { min, max } = RANGES[name]
    // `Number.isInteger` also turns away NaN and fractions: 10.5 idle minutes fail though they lie
    // between 1 and 60.
    if (Number.isInteger(limits[name]) && limits[name] >= min && limits[name] <= max) continue
    refuse('invalid', `Pass ${name} as a whole number from ${min} to ${max}.`)
  }
  const saved = await findSettings(ctx, teamId)
  // Open browsers aren't touched here: they keep the times they started with, and
  // `keepBrowsersWithin` is what lowers their access.
  await (saved ? ctx.db.patch(saved._id, limits) : ctx.db.insert('browserSettings', { teamId, ...limits }))
}

/** A row goes when its month does, so that no query has to read the clock. */
export async function countMinutes(ctx: MutationCtx, teamId: Id<'teams'>, minutes: number): Promise<void> {
  if (minutes === 0) return
  const now = new Date()
  // Year and month in UTC, to match the removal time below.
  const month = now.toISOString().slice(0, 7)
  const counted = await findMinutes(ctx, teamId)
  if (counted?.month === month) return ctx.db.patch(counted._id, { minutes: counted.minutes + minutes })
  const rowId = await ctx.db.insert('browserMinutes', { teamId, month, minutes })
  // December needs no special case: its month number is 11, and `Date.UTC` reads 12 as January of
  // the next year.
  await ctx.scheduler.runAt(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1), internal.browserJobs.forget, {
    rowId,
  })
}

function findSettings(ctx: QueryCtx, teamId: Id<'teams'>) {
  return ctx.db
    .query('browserSettings')
    .withIndex('by_team', (q) => q.eq('teamId', teamId))
    .first()
}

/**
 * Months written this way sort by time, so descending gives the latest. That can still be last
 * month's until its removal has run, which is why `countMinutes` compares the month.
 */
function findMinutes(ctx: QueryCtx, teamId: Id<'teams'>) {
  return ctx.db
    .query('browserMinutes')
    .withIndex('by_team_month', (q) => q.eq('teamId', teamId))
    .order('desc')
    .first()
}
