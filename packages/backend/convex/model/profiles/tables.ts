import { oneOf } from '@varlo/protocol'
import { defineTable } from 'convex/server'
import { v } from 'convex/values'

export const profilesTables = {
  // The logins themselves never leave the machine.
  profiles: defineTable({
    teamId: v.id('teams'),
    /** Gone with the machine. */
    machineId: v.optional(v.id('machines')),
    memberId: v.id('members'),
    name: v.string(),
    status: oneOf('creating', 'ready'),
    expiresAt: v.number(),
  })
    .index('by_member', ['memberId', 'expiresAt'])
    .index('by_machine', ['machineId', 'expiresAt']),
}
