import { v } from 'convex/values'
import { internalMutation } from './_generated/server'
import { lapseIfDue } from './model/connectors/ending'
import { nextPush, noteArrival, type Push, resumeSender, takeOutcome, vOutcome } from './model/connectors/pushing'

const subscriptionId = v.id('eventSubscriptions')
const sender = { subscriptionId, turn: v.number() }

/** Takes the outcome of a sender's last push and gives it the next. */
export const advance = internalMutation({
  args: { ...sender, outcome: v.optional(vOutcome) },
  handler: async (ctx, { subscriptionId, turn, outcome }): Promise<Push | null> => {
    if (outcome) await noteArrival(ctx, outcome)
    const before = await ctx.db.get(subscriptionId)
    if (before?.turn !== turn || (outcome && !(await takeOutcome(ctx, before, outcome)))) return null
    return nextPush(ctx, (await ctx.db.get(subscriptionId)) ?? before)
  },
})

export const resume = internalMutation({
  args: sender,
  handler: async (ctx, { subscriptionId, turn }): Promise<void> => {
    const subscription = await ctx.db.get(subscriptionId)
    if (subscription?.turn === turn) await resumeSender(ctx, subscription)
  },
})

export const lapse = internalMutation({
  args: { subscriptionId },
  handler: async (ctx, { subscriptionId }): Promise<void> => {
    const subscription = await ctx.db.get(subscriptionId)
    if (subscription) await lapseIfDue(ctx, subscription)
  },
})
