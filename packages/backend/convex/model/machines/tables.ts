import { oneOf, vAccess, vMachineLimits, vRuntimeMode, vT3PairingState } from '@varlo/protocol'
import { defineTable } from 'convex/server'
import { v } from 'convex/values'
import { vGrantId } from '../agents/tables'

export const machinesTables = {
  // Every window lists these all the time: a row changes only when something that a person sees does.
  machines: defineTable({
    teamId: v.id('teams'),
    name: v.string(),
    /** Absent for a team machine. */
    ownerId: v.optional(v.id('members')),
    /** The person or agent who made its pairing code. What is shared from the computer counts as theirs. */
    linkedBy: v.id('members'),
    hostname: v.optional(v.string()),
    os: v.optional(v.string()),
    bridgeVersion: v.optional(v.string()),
    tools: v.array(v.string()),
    features: v.array(v.string()),
    limits: v.optional(vMachineLimits),
    online: v.boolean(),
    /** Written when it goes offline. */
    lastSeenAt: v.optional(v.number()),
    mostOpenAccess: vAccess,
    mostPermissiveMode: vRuntimeMode,
    slots: v.number(),
    longestProfileMs: v.number(),
    sharingStopped: v.boolean(),
    /** How its bridge's pairing with T3 Code stands. */
    t3: v.optional(
      v.object({
        state: vT3PairingState,
        expiresAt: v.optional(v.number()),
        reason: v.optional(oneOf('expired', 'refused')),
      }),
    ),
    vudRunning: v.optional(v.boolean()),
    /** Of a team machine: what is shared from it speaks as this member. */
    voice: v.optional(v.id('members')),
    cloudId: v.optional(v.id('cloudMachines')),
    unlinkedAt: v.optional(v.number()),
  })
    .index('by_team', ['teamId', 'unlinkedAt'])
    .index('by_owner', ['ownerId', 'unlinkedAt']),

  pairingCodes: defineTable({
    codeHash: v.string(),
    teamId: v.id('teams'),
    name: v.string(),
    ownerId: v.optional(v.id('members')),
    madeBy: v.id('members'),
    /** The key with which an agent made it. */
    madeWith: v.optional(vGrantId),
    /** The cloud machine that waits for its bridge. */
    machineId: v.optional(v.id('machines')),
    expiresAt: v.number(),
  })
    .index('by_hash', ['codeHash'])
    .index('by_expiresAt', ['expiresAt']),
}
