import { defineTable } from 'convex/server'
import { type Infer, v } from 'convex/values'

export const vNotifyLevel = v.union(v.literal('all'), v.literal('mentions'), v.literal('none'))
export type NotifyLevel = Infer<typeof vNotifyLevel>

export const vCallQuality = v.union(v.literal('standard'), v.literal('high'), v.literal('music'))
export type CallQuality = Infer<typeof vCallQuality>

export const vNamedRun = v.object({ runId: v.id('runs'), label: v.string() })
export type NamedRun = Infer<typeof vNamedRun>

export const channelsTables = {
  channels: defineTable({
    teamId: v.id('teams'),
    kind: v.union(v.literal('channel'), v.literal('private'), v.literal('direct')),
    name: v.optional(v.string()),
    nameKey: v.optional(v.string()),
    projectId: v.optional(v.id('projects')),
    createdBy: v.id('members'),
    callQualityChosen: v.optional(vCallQuality),
    directKey: v.optional(v.string()),
    /** The runs that a direct message was opened with. */
    runs: v.optional(v.array(vNamedRun)),
  })
    .index('by_team_kind_nameKey', ['teamId', 'kind', 'nameKey'])
    .index('by_team_directKey', ['teamId', 'directKey']),

  channelMembers: defineTable({
    channelId: v.id('channels'),
    memberId: v.id('members'),
    /** Of a direct message alone: when it was last used, to within an hour, since all its readers read this row. */
    usedAt: v.optional(v.number()),
    /** Whether that direct message has left the member's list for newer ones. */
    madeWay: v.optional(v.boolean()),
  })
    .index('by_channel', ['channelId'])
    .index('by_member_madeWay_usedAt', ['memberId', 'madeWay', 'usedAt'])
    .index('by_channel_member', ['channelId', 'memberId']),

  // Every post writes its channel's head. `seq` is the last number given, `lastSeq` that of the newest message or
  // reply: lines that the room writes take a number too, but are never unread.
  channelHeads: defineTable({
    channelId: v.id('channels'),
    seq: v.number(),
    lastSeq: v.number(),
    lastAt: v.number(),
    /** How many messages have been posted, deleted ones included. */
    posted: v.optional(v.number()),
  }).index('by_channel', ['channelId']),

  readStates: defineTable({
    memberId: v.id('members'),
    channelId: v.id('channels'),
    readSeq: v.number(),
    /** How many of the messages past `readSeq` are the member's own, and so no news to them. */
    ownPast: v.optional(v.number()),
    notify: v.optional(vNotifyLevel),
    closed: v.optional(v.boolean()),
    warned: v.optional(v.array(v.id('runs'))),
  })
    .index('by_member_channel', ['memberId', 'channelId'])
    .index('by_channel_notify', ['channelId', 'notify'])
    .index('by_channel_closed', ['channelId', 'closed']),

  typing: defineTable({
    channelId: v.id('channels'),
    memberId: v.id('members'),
    replyTo: v.optional(v.id('messages')),
    at: v.number(),
  })
    .index('by_channel', ['channelId'])
    .index('by_channel_member', ['channelId', 'memberId']),
}
