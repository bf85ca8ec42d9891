/*
 * Defines the tables for connectors and event subscriptions, with the event names and arguments
 * that a subscription may have. A subscription row holds the whole state of its pushing: how far
 * it has come in `cursor`, how it fares in the failure fields, and who sends in `sendingUntil` and
 * `turn`.
 */
import { MESSAGE_EVENT, RUN_EVENT } from '@varlo/protocol/mcp/events'
import { oneOf } from '@varlo/protocol/shapes'
import { defineTable } from 'convex/server'
import { v } from 'convex/values'
import { vGrantId } from '../agents/tables'

export const OFFERED_EVENTS = [MESSAGE_EVENT, RUN_EVENT] as const

/**
 * Built from the offered list, so an event added there is also accepted in subscription rows.
 */
export const vEventName = oneOf(...OFFERED_EVENTS)
/**
 * Neither field is required: `channelId` narrows message events and `runIds` narrows run events.
 */
const vEventArgs = v.object({ channelId: v.optional(v.id('channels')), runIds: v.optional(v.array(v.id('runs'))) })

/**
 * The order of index fields matters. `by_team_name` has `expiresAt` last, so that a lookup can fix
 * team, name and status and then take a range of expiry times.
 */
export const connectorsTables = {
  // A removed one stays: by it the tokens that were issued before are refused.
  connectors: defineTable({
    personId: v.id('people'),
    clientId: v.string(),
    label: v.string(),
    status: oneOf('pending', 'approved', 'ended'),
    createdAt: v.number(),
    lastSeenAt: v.number(),
    why: v.optional(v.string()),
    agentId: v.optional(v.id('agents')),
    scopes: v.optional(v.array(v.string())),
    removedAt: v.optional(v.number()),
  })
    .index('by_person', ['personId', 'removedAt'])
    .index('by_client', ['personId', 'clientId'])
    .index('by_agent', ['agentId']),

  eventSubscriptions: defineTable({
    teamId: v.id('teams'),
    agentId: v.id('agents'),
    memberId: v.id('members'),
    madeWith: vGrantId,
    name: vEventName,
    args: vEventArgs,
    argsKey: v.string(),
    url: v.string(),
    sealedSecret: v.string(),
    cursor: v.number(),
    status: oneOf('active', 'suspended'),
    expiresAt: v.number(),
    consecutiveFailures: v.number(),
    failingSince: v.optional(v.number()),
    lastError: v.optional(v.string()),
    lastDeliveryAt: v.optional(v.number()),
    // A sender is at work, or waits to try again, until then. `turn` tells it from those before.
    sendingUntil: v.optional(v.number()),
    turn: v.number(),
  })
    .index('by_member', ['memberId'])
    .index('by_team_name', ['teamId', 'name', 'status', 'expiresAt']),
}
