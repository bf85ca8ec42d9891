import { defineTable } from 'convex/server'
import { v } from 'convex/values'

export const joinedTables = {
  joinedRuns: defineTable({
    runId: v.id('runs'),
    personId: v.id('people'),
    signInId: v.id('signIns'),
    harness: v.string(),
    sessionRef: v.string(),
    tokenHash: v.string(),
    endedAt: v.optional(v.number()),
    /** The sentence that the run's token is refused with from then on. */
    endedWhy: v.optional(v.string()),
  }).index('by_token', ['tokenHash']),
}
