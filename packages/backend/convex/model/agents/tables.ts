import { oneOf } from '@varlo/protocol/shapes'
import { defineTable } from 'convex/server'
import { type Infer, v } from 'convex/values'
import { SCOPE_IDS } from '../../lib/scopes'
import { reach } from '../members/tables'
import { vDeliveryStatus } from '../messages/tables'

export const connection = v.union(v.literal('a2a'), v.literal('mcp'), v.literal('http'), v.literal('cli'))

/** An approved connector counts as a key. */
export const vGrantId = v.union(v.id('agentKeys'), v.id('connectors'))

/** Who asked for what happens only later, and with which key, if an agent did. */
export const vAsker = v.object({ memberId: v.id('members'), madeWith: v.optional(vGrantId) })
export type Asker = Infer<typeof vAsker>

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
    scopes: v.array(oneOf(...SCOPE_IDS)),
    createdAt: v.number(),
    /** Its first call: until then, no agent has it. */
    usedAt: v.optional(v.number()),
    revokedAt: v.optional(v.number()),
  })
    .index('by_agent', ['agentId'])
    .index('by_hash', ['hash']),

  // Of given runs. Those of messages stand in `deliveries`.
  agentDeliveries: defineTable({
    runId: v.id('runs'),
    to: v.id('members'),
    via: reach,
    status: vDeliveryStatus,
    reason: v.optional(v.string()),
    /** What surely didn't reach the agent, and waits for the next reply. */
    unheard: v.optional(v.array(v.id('givenMessages'))),
  })
    .index('by_run_to', ['runId', 'to'])
    .index('by_agent_status', ['to', 'status']),
}
