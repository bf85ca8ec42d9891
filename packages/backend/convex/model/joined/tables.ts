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
  })
    .index('by_token', ['tokenHash'])
    .index('by_run', ['runId'])
    .index('by_session', ['personId', 'harness', 'sessionRef'])
    .index('by_person_ended', ['personId', 'endedAt']),

  // Apart from joinedRuns, which every watch made with the run's token reads.
  joinedBeats: defineTable({ joinedId: v.id('joinedRuns'), at: v.number() })
    .index('by_joined', ['joinedId'])
    .index('by_at', ['at']),
}
