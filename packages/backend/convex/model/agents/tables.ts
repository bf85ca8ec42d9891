import { defineTable } from 'convex/server'
import { v } from 'convex/values'

export const connection = v.union(v.literal('a2a'), v.literal('mcp'), v.literal('http'), v.literal('cli'))

export const agentsTables = {
  agents: defineTable({
    teamId: v.id('teams'),
    memberId: v.id('members'),
    connection,
    createdAt: v.number(),
  }),

  agentKeys: defineTable({
    agentId: v.id('agents'),
    name: v.string(),
    prefix: v.string(),
    hash: v.string(),
    scopes: v.array(v.string()),
    createdAt: v.number(),
    revokedAt: v.optional(v.number()),
  })
    .index('by_agent', ['agentId'])
    .index('by_hash', ['hash']),
}
