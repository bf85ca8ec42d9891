import { oneOf, vZozuMessage } from '@varlo/protocol'
import { defineTable } from 'convex/server'
import { v } from 'convex/values'

const machineId = v.id('machines')

export const bridgeTables = {
  // Every call of a bridge reads its row, the live inbox too: nothing that ticks may stand here.
  pairings: defineTable({
    machineId,
    teamId: v.id('teams'),
    tokenHash: v.string(),
    state: oneOf('live', 'unlinking'),
    /** The home whose bridge is at work with this link. One from before homes were told has none. */
    holder: v.optional(v.object({ home: v.string(), hostname: v.string(), takenAt: v.number() })),
  })
    .index('by_tokenHash', ['tokenHash'])
    .index('by_machine', ['machineId']),

  bridgeInbox: defineTable({
    machineId,
    seq: v.number(),
    message: vZozuMessage,
    /** What a repeatable notice is about. */
    about: v.optional(v.string()),
  })
    .index('by_machine_seq', ['machineId', 'seq'])
    .index('by_machine_about', ['machineId', 'about']),

  bridgeCursors: defineTable({ machineId, lastSeq: v.number() }).index('by_machine', ['machineId']),

  machineBeats: defineTable({ machineId, at: v.number() }).index('by_machine', ['machineId']),
}
