import { defineTable } from 'convex/server'
import { v } from 'convex/values'

export const projectsTables = {
  projects: defineTable({
    teamId: v.id('teams'),
    name: v.string(),
    channelId: v.id('channels'),
    repos: v.array(v.string()),
    createdBy: v.id('members'),
    createdAt: v.number(),
  }).index('by_team_name', ['teamId', 'name']),
}
