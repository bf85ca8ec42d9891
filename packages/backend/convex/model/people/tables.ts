import { defineTable } from 'convex/server'
import { v } from 'convex/values'

export const peopleTables = {
  people: defineTable({
    authId: v.string(),
    name: v.string(),
    email: v.optional(v.string()),
    emailVerified: v.boolean(),
    avatarUrl: v.optional(v.string()),
  })
    .index('by_auth', ['authId'])
    .index('by_email', ['email']),

  signIns: defineTable({
    personId: v.id('people'),
    name: v.string(),
    tokenHash: v.string(),
    prefix: v.string(),
    createdAt: v.number(),
    expiresAt: v.number(),
    revokedAt: v.optional(v.number()),
  })
    .index('by_tokenHash', ['tokenHash'])
    .index('by_person_revokedAt', ['personId', 'revokedAt']),

  // Apart from signIns, which every watch made with a sign-in reads.
  signInUses: defineTable({ signInId: v.id('signIns'), lastUsedAt: v.number() }).index('by_signIn', ['signInId']),
}
