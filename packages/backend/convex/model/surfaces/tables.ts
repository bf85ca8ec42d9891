import { defineTable } from 'convex/server'
import { v } from 'convex/values'

const memberId = v.id('members')

/** A thread goes by its run's id. */
const surface = v.union(v.id('terminals'), v.id('runs'), v.id('browsers'), v.id('spaces'))

export const surfacesTables = {
  watchers: defineTable({ surface, memberId })
    .index('by_surface', ['surface'])
    .index('by_member_surface', ['memberId', 'surface']),

  watchBeats: defineTable({ watcherId: v.id('watchers'), at: v.number() }).index('by_watcher', ['watcherId']),

  wheelRequests: defineTable({
    surface,
    from: memberId,
    at: v.number(),
    /** What is driven there. A browser has none. */
    run: v.optional(v.object({ teamId: v.id('teams'), runId: v.id('runs') })),
  })
    .index('by_surface', ['surface'])
    .index('by_team', ['run.teamId'])
    .index('by_from', ['from']),

  suggestions: defineTable({ surface, from: memberId, text: v.string(), at: v.number() })
    .index('by_surface', ['surface'])
    .index('by_from', ['from']),
}
