import { defineTable } from 'convex/server'
import { type Infer, v } from 'convex/values'
import { vProposal } from '../a2a/tables'
import { vNamedRun } from '../channels/tables'
import { reach } from '../members/tables'

export const vMessageFormat = v.union(v.literal('markdown'), v.literal('html'))

export const vAttachment = v.object({
  uploadId: v.id('uploads'),
  storageId: v.id('_storage'),
  name: v.string(),
  contentType: v.string(),
  size: v.number(),
  kind: v.union(v.literal('image'), v.literal('pdf'), v.literal('file')),
})
export type Attachment = Infer<typeof vAttachment>

export const vPreview = v.object({
  url: v.string(),
  title: v.optional(v.string()),
  description: v.optional(v.string()),
  siteName: v.optional(v.string()),
  image: v.optional(v.object({ storageId: v.id('_storage'), contentType: v.string() })),
})
export type Preview = Infer<typeof vPreview>

const vAlertReason = v.union(
  v.literal('direct'),
  v.literal('mention'),
  v.literal('reply'),
  v.literal('everyone'),
  v.literal('all'),
)
export type AlertReason = Infer<typeof vAlertReason>

export const vDeliveryStatus = v.union(
  v.literal('sending'),
  v.literal('sent'),
  v.literal('failed'),
  v.literal('waiting'),
  v.literal('seen'),
)

const vRoomLine = v.union(
  v.object({
    kind: v.literal('run'),
    tone: v.union(v.literal('info'), v.literal('warn')),
    text: v.string(),
    runId: v.id('runs'),
  }),
  v.object({ kind: v.literal('pin'), messageId: v.id('messages') }),
)
export type RoomLine = Infer<typeof vRoomLine>

// A body may be large, so whatever counts, reacts or replies has a small table of its own beside `messages`.
export const messagesTables = {
  messages: defineTable({
    teamId: v.id('teams'),
    channelId: v.id('channels'),
    seq: v.number(),
    rootId: v.optional(v.id('messages')),
    inChannel: v.boolean(),
    authorId: v.id('members'),
    asRun: v.optional(vNamedRun),
    body: v.string(),
    format: vMessageFormat,
    postedAt: v.number(),
    editedAt: v.optional(v.number()),
    deletedAt: v.optional(v.number()),
    attachments: v.array(vAttachment),
    previews: v.optional(v.array(vPreview)),
    previewsHidden: v.optional(v.boolean()),
    mentionedTasks: v.array(v.id('tasks')),
    mentionedRuns: v.array(v.id('runs')),
    addressedRuns: v.array(vNamedRun),
    /** An outsider's words. */
    relayed: v.optional(v.boolean()),
    /** The runs that carried it to agents over A2A. */
    a2aRuns: v.optional(v.array(v.id('runs'))),
    /** On what such an agent answered. */
    a2a: v.optional(v.object({ runId: v.id('runs'), proposal: v.optional(vProposal) })),
    // Set once and never cleared. They spare most messages of a list three looks into the tables beside this one.
    wasReactedTo: v.optional(v.boolean()),
    wasRepliedTo: v.optional(v.boolean()),
    wasSentToAgents: v.optional(v.boolean()),
    system: v.optional(vRoomLine),
    pinnedAt: v.optional(v.number()),
    pinnedBy: v.optional(v.id('members')),
  })
    .index('by_channel_inChannel_seq', ['channelId', 'inChannel', 'seq'])
    .index('by_root_seq', ['rootId', 'seq'])
    .index('by_channel_pinnedAt', ['channelId', 'pinnedAt']),

  // One for each message and reply that can be unread: none for the room's lines and for what was deleted.
  messageMarks: defineTable({
    channelId: v.id('channels'),
    seq: v.number(),
    rootId: v.optional(v.id('messages')),
    authorId: v.id('members'),
    byRun: v.boolean(),
    postedAt: v.number(),
    /** The channel's `posted` with this message. */
    number: v.optional(v.number()),
  })
    .index('by_channel_author', ['channelId', 'authorId', 'byRun', 'seq'])
    .index('by_thread_author', ['channelId', 'rootId', 'authorId', 'byRun', 'seq'])
    .index('by_channel_seq', ['channelId', 'seq'])
    .index('by_root_seq', ['rootId', 'seq']),

  messageTexts: defineTable({
    messageId: v.id('messages'),
    text: v.string(),
    postedAt: v.number(),
    teamId: v.id('teams'),
    channelId: v.id('channels'),
    authorId: v.id('members'),
    hasFile: v.boolean(),
    hasLink: v.boolean(),
    // See `searchTimes.ts`.
    month: v.optional(v.number()),
    day: v.optional(v.number()),
  })
    .index('by_message', ['messageId'])
    .index('by_month', ['month'])
    .searchIndex('by_words', {
      searchField: 'text',
      filterFields: ['teamId', 'channelId', 'authorId', 'hasFile', 'hasLink', 'month', 'day'],
    }),

  deletedMarks: defineTable({ channelId: v.id('channels'), seq: v.number() }).index('by_channel_seq', [
    'channelId',
    'seq',
  ]),

  messageThreads: defineTable({
    rootId: v.id('messages'),
    channelId: v.id('channels'),
    replyCount: v.number(),
    lastReplySeq: v.number(),
    lastReplyAt: v.number(),
    repliers: v.array(v.id('members')),
    /** Those of them who wrote themselves, and not only through a run. Absent while no run has replied. */
    inPerson: v.optional(v.array(v.id('members'))),
  })
    .index('by_root', ['rootId'])
    .index('by_channel_lastReplySeq', ['channelId', 'lastReplySeq']),

  reactions: defineTable({ messageId: v.id('messages'), memberId: v.id('members'), emoji: v.string() }).index(
    'by_message',
    ['messageId'],
  ),

  mentions: defineTable({
    memberId: v.id('members'),
    channelId: v.id('channels'),
    seq: v.number(),
    messageId: v.id('messages'),
    seen: v.boolean(),
  })
    .index('by_member_channel_seen_seq', ['memberId', 'channelId', 'seen', 'seq'])
    .index('by_message_member', ['messageId', 'memberId']),

  alerts: defineTable({
    memberId: v.id('members'),
    seq: v.number(),
    messageId: v.id('messages'),
    channelId: v.id('channels'),
    rootId: v.optional(v.id('messages')),
    authorId: v.id('members'),
    asRun: v.optional(vNamedRun),
    reason: vAlertReason,
    preview: v.string(),
    at: v.number(),
  })
    .index('by_member_seq', ['memberId', 'seq'])
    .index('by_member_at', ['memberId', 'at'])
    .index('by_member_channel', ['memberId', 'channelId'])
    .index('by_message_member', ['messageId', 'memberId'])
    .index('by_at', ['at']),

  alertCounters: defineTable({ memberId: v.id('members'), seq: v.number(), expiredSeq: v.optional(v.number()) }).index(
    'by_member',
    ['memberId'],
  ),

  deliveries: defineTable({
    messageId: v.id('messages'),
    to: v.id('members'),
    via: reach,
    status: vDeliveryStatus,
    reason: v.optional(v.string()),
  }).index('by_message_to', ['messageId', 'to']),

  // `owner` is the id of a member, person or run. `storageId` is set once something keeps the file.
  uploads: defineTable({ owner: v.string(), at: v.number(), storageId: v.optional(v.id('_storage')) }).index(
    'by_storage_at',
    ['storageId', 'at'],
  ),

  /** One row: up to when files were looked at that nothing may have kept. */
  fileSweeps: defineTable({ upTo: v.number() }),

  // Outlives its message: a repeat after the deletion must not bring the message back.
  postKeys: defineTable({
    caller: v.string(),
    key: v.string(),
    messageId: v.string(),
    at: v.number(),
  })
    .index('by_caller_key', ['caller', 'key'])
    .index('by_at', ['at']),
}
