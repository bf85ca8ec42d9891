import { defineTable } from 'convex/server'
import { type Infer, v } from 'convex/values'
import { vAttachment } from '../messages/tables'

// Names are copies, so that messages outlast whoever left. `id` is that of the writer's row in this Pair, never
// their own: nobody is to be recognised from another Pair or team.
const vPairAuthor = v.object({
  kind: v.union(v.literal('person'), v.literal('run'), v.literal('agent')),
  id: v.string(),
  name: v.string(),
  personName: v.optional(v.string()),
})
export type PairAuthor = Infer<typeof vPairAuthor>

export const pairsTables = {
  pairs: defineTable({
    createdAt: v.number(),
    seq: v.number(),
    posted: v.optional(v.number()),
    lastMessageAt: v.optional(v.number()),
    endedAt: v.optional(v.number()),
    endReason: v.optional(v.union(v.literal('ended'), v.literal('too_few_people'))),
  }),

  pairPeople: defineTable({
    pairId: v.id('pairs'),
    personId: v.id('people'),
    leftAt: v.optional(v.number()),
    readSeq: v.number(),
    activityAt: v.number(),
  })
    .index('by_pair_left', ['pairId', 'leftAt'])
    .index('by_pair_person', ['pairId', 'personId'])
    .index('by_person_left_activity', ['personId', 'leftAt', 'activityAt']),

  pairRuns: defineTable({
    pairId: v.id('pairs'),
    runId: v.id('runs'),
    personId: v.id('people'),
    label: v.string(),
    harness: v.string(),
    leftAt: v.optional(v.number()),
  })
    .index('by_pair_left', ['pairId', 'leftAt'])
    .index('by_pair_person', ['pairId', 'personId'])
    .index('by_pair_run', ['pairId', 'runId'])
    .index('by_run_left', ['runId', 'leftAt']),

  pairAgents: defineTable({
    pairId: v.id('pairs'),
    memberId: v.id('members'),
    readSeq: v.number(),
    leftAt: v.optional(v.number()),
  })
    .index('by_pair_left', ['pairId', 'leftAt'])
    .index('by_member_left', ['memberId', 'leftAt'])
    .index('by_member_pair', ['memberId', 'pairId']),

  pairCodes: defineTable({ pairId: v.id('pairs'), hash: v.string(), expiresAt: v.number() })
    .index('by_hash', ['hash'])
    .index('by_expiresAt', ['expiresAt']),

  pairTries: defineTable({
    caller: v.string(),
    count: v.number(),
    since: v.number(),
    blockedUntil: v.optional(v.number()),
  }).index('by_caller', ['caller']),

  pairMessages: defineTable({
    pairId: v.id('pairs'),
    seq: v.number(),
    number: v.optional(v.number()),
    at: v.number(),
    from: vPairAuthor,
    body: v.string(),
    attachments: v.optional(v.array(vAttachment)),
  }).index('by_pair_seq', ['pairId', 'seq']),
}
