import { defineTable } from 'convex/server'
import { v } from 'convex/values'

export const httpTables = {
  cliNonces: defineTable({ hash: v.string(), expiresAt: v.number() }).index('by_hash', ['hash']),
}
