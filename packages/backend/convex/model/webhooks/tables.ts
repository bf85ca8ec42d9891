import { defineTable } from 'convex/server'
import { v } from 'convex/values'

export const webhooksTables = {
  agentWebhooks: defineTable({
    agentId: v.id('agents'),
    url: v.string(),
    sealedKey: v.string(),
    hint: v.string(),
    setBy: v.id('members'),
    setAt: v.number(),
  }).index('by_agent', ['agentId']),

  // One for as long as something is on its way: a message, or what was said to a given run.
  webhookSends: defineTable({
    to: v.id('members'),
    about: v.union(
      v.object({ messageId: v.id('messages') }),
      v.object({ runId: v.id('runs'), saidId: v.id('givenMessages') }),
    ),
    /** What was said to the run before and surely didn't arrive. */
    along: v.optional(v.array(v.id('givenMessages'))),
    failures: v.number(),
    /** None of the tries so far has reached the agent. */
    isUnreached: v.optional(v.boolean()),
  }),
}
