import { oneOf, vAccess } from '@varlo/protocol'
import { defineTable } from 'convex/server'
import { v } from 'convex/values'

const teamId = v.id('teams')
const memberId = v.id('members')
const browserId = v.id('browsers')

export const browserLimits = {
  mostOpenAccess: vAccess,
  maxLive: v.number(),
  idleMinutes: v.number(),
  longestMinutes: v.number(),
}

export const browsersTables = {
  browsers: defineTable({
    teamId,
    channelId: v.id('channels'),
    status: oneOf('starting', 'live', 'stopping', 'ended'),
    startedBy: memberId,
    driver: memberId,
    access: vAccess,
    loweredFrom: v.optional(vAccess),
    savedLoginId: v.optional(v.id('savedLogins')),
    idleMinutes: v.number(),
    longestMinutes: v.number(),
    createdAt: v.number(),
    liveAt: v.optional(v.number()),
    endedAt: v.optional(v.number()),
    endReason: v.optional(oneOf('ended', 'idle', 'nobody_connected', 'longest_session', 'timed_out', 'failed')),
    endedBy: v.optional(memberId),
    failReason: v.optional(v.string()),
  })
    .index('by_channel_status', ['channelId', 'status'])
    .index('by_team_ended', ['teamId', 'endedAt']),

  // The timer writes here, and no query reads it.
  browserSessions: defineTable({
    browserId,
    sessionId: v.string(),
    embedUrl: v.string(),
    /** Sealed. */
    adminToken: v.string(),
    /** Of the bearer with which the service asks about each viewer. */
    hookHash: v.string(),
    watchedAt: v.number(),
    checkedAt: v.number(),
    uncountedMs: v.number(),
    /** While an action is setting permissions. */
    busyUntil: v.optional(v.number()),
  }).index('by_browser', ['browserId']),

  // One for each connection that was admitted: a member may have several.
  browserViewers: defineTable({
    browserId,
    memberId,
    serviceUserId: v.string(),
    /** As the service has it. */
    control: oneOf('on', 'off', 'unsure'),
    isCutOff: v.optional(v.boolean()),
    /** Since then they may not see the browser any more. */
    barredAt: v.optional(v.number()),
  }).index('by_browser', ['browserId']),

  browserTickets: defineTable({ hash: v.string(), browserId, memberId, expiresAt: v.number() })
    .index('by_hash', ['hash'])
    .index('by_browser_expiry', ['browserId', 'expiresAt']),

  browserSettings: defineTable({ teamId, ...browserLimits }).index('by_team', ['teamId']),

  browserMinutes: defineTable({ teamId, month: v.string(), minutes: v.number() }).index('by_team_month', [
    'teamId',
    'month',
  ]),
}
