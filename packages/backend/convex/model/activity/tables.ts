import { defineTable } from 'convex/server'
import { v } from 'convex/values'

export const activityTables = {
  activity: defineTable({
    teamId: v.id('teams'),
    at: v.number(),
    actorId: v.id('members'),
    accountableId: v.optional(v.id('members')),
    action: v.string(),
    target: v.optional(v.string()),
  })
    .index('by_team_at', ['teamId', 'at'])
    .index('by_team_target_at', ['teamId', 'target', 'at']),
}
