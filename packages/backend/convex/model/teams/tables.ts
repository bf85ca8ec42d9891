import { defineTable } from 'convex/server'
import { v } from 'convex/values'

export const onOrOff = v.union(v.literal('on'), v.literal('off'))
export const callQualityLimit = v.union(v.literal('standard'), v.literal('high'), v.literal('none'))

export const teamsTables = {
  teams: defineTable({
    name: v.string(),
    linkPreviews: v.optional(onOrOff),
    inviteReminders: v.optional(onOrOff),
    callQualityLimit: v.optional(callQualityLimit),
  }),
}
