import { defineTable } from 'convex/server'
import { type Infer, v } from 'convex/values'
import { BODY_IDS } from '../../lib/characters'
import { onOrOff } from '../teams/tables'

export const role = v.union(v.literal('admin'), v.literal('member'))
export const reach = v.union(v.literal('a2a'), v.literal('webhook'), v.literal('mcp_events'), v.literal('checks_in'))

const body = v.union(...BODY_IDS.map((id) => v.literal(id)))
export const character = v.object({ body, color: v.string(), accessory: v.optional(body) })

export type Role = Infer<typeof role>
export type Character = Infer<typeof character>

export const membersTables = {
  // Never deleted: old messages keep their author.
  members: defineTable({
    teamId: v.id('teams'),
    kind: v.union(v.literal('person'), v.literal('agent')),
    personId: v.optional(v.id('people')),
    agentId: v.optional(v.id('agents')),
    name: v.string(),
    avatarUrl: v.optional(v.string()),
    role,
    status: v.optional(v.string()),
    joinedAt: v.number(),
    removedAt: v.optional(v.number()),
    addedBy: v.optional(v.id('members')),
    character: v.optional(character),
    reach: v.optional(reach),
    vell: v.optional(v.id('members')),
    joinedMail: v.optional(onOrOff),
    /** It is that machine's voice: shown in no list, with no rights but to post in the team's channels. */
    machineId: v.optional(v.id('machines')),
  })
    .index('by_team_removedAt', ['teamId', 'removedAt', 'joinedAt'])
    .index('by_person_removedAt', ['personId', 'removedAt', 'joinedAt'])
    .index('by_team_kind', ['teamId', 'kind', 'removedAt', 'joinedAt'])
    .index('by_team_person', ['teamId', 'personId'])
    .index('by_addedBy_removedAt', ['addedBy', 'removedAt']),

  presence: defineTable({
    teamId: v.id('teams'),
    memberId: v.id('members'),
    lastSeenAt: v.number(),
    active: v.boolean(),
  })
    .index('by_team', ['teamId'])
    .index('by_member', ['memberId']),

  // One a team, with all of those.
  presenceLists: defineTable({
    teamId: v.id('teams'),
    members: v.array(v.object({ memberId: v.id('members'), lastSeenAt: v.number(), active: v.boolean() })),
  }).index('by_team', ['teamId']),

  presenceRounds: defineTable({ teamId: v.id('teams'), at: v.optional(v.number()) }).index('by_team', ['teamId']),

  presenceBeats: defineTable({
    memberId: v.id('members'),
    sessionId: v.string(),
    active: v.boolean(),
    at: v.number(),
  }).index('by_member', ['memberId']),
}
