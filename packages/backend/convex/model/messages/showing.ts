import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { type MessageFormat, memberToken, mentionsEveryone } from '../../lib/mentionTokens'
import type { Proposal } from '../a2a/tables'
import { deliveriesOf } from '../agents/deliveries'
import type { NamedRun } from '../channels/tables'
import { type MemberName, type MemberRef, memberReader, type ReadMember } from '../members/memberRefs'
import { type LinkPreview, showPreview } from '../previews/previews'
import { remembered } from '../rows'
import { type MessageAttachment, showAttachments } from './attachments'
import { type Reaction, showReactions } from './reactions'
import type { RoomLine } from './tables'
import { findThread } from './threads'
import { firstWords } from './words'

const SHOWN_REPLIERS = 5

export type Delivery = { to: MemberName } & Pick<Doc<'deliveries'>, 'via' | 'status' | 'reason'>

export type ThreadProposal = Omit<Proposal, 'askedOf' | 'decidedBy'> & { canDecide: boolean; decidedBy?: MemberName }

export interface Message {
  messageId: Id<'messages'>
  channelId: Id<'channels'>
  /** Absent on the room's own lines, which never count for reading. */
  seq?: number
  postedAt: number
  editedAt?: number
  deletedAt?: number
  /** For a run's post, whoever drove the run then. */
  author: MemberRef
  asRun?: NamedRun
  body: string
  format: MessageFormat
  system?: RoomLine
  attachments: MessageAttachment[]
  previews: LinkPreview[]
  reactions: Reaction[]
  deliveries?: Delivery[]
  mentionedTasks: Id<'tasks'>[]
  mentionedRuns: Id<'runs'>[]
  addressedRuns: NamedRun[]
  a2aRuns?: Id<'runs'>[]
  a2a?: { runId: Id<'runs'>; proposal?: ThreadProposal }
  mentionsMe: boolean
  pinned?: { by: MemberName }
  replyTo?: Id<'messages'>
  /** On a reply that was also posted in the channel. */
  threadOf?: { messageId: Id<'messages'>; author: MemberRef; excerpt?: string }
  replyCount: number
  /** Not those who only answer for a run that replied. */
  repliers: MemberRef[]
  hasRunReply?: boolean
  lastReplyAt?: number
  lastReplySeq?: number
}

interface Showing {
  viewer: Doc<'members'>
  channel: Doc<'channels'>
  readMember: ReadMember
  /** A long first message, read anew for each of its replies, would pass what one answer may read. */
  threadOf(rootId: Id<'messages'>): Promise<Message['threadOf']>
}

export function showMessages(
  ctx: QueryCtx,
  viewer: Doc<'members'>,
  channel: Doc<'channels'>,
  messages: Doc<'messages'>[],
): Promise<Message[]> {
  const show = messageShower(ctx, viewer, channel)
  return Promise.all(messages.map(show))
}

export function messageShower(ctx: QueryCtx, viewer: Doc<'members'>, channel: Doc<'channels'>) {
  const readMember = memberReader(ctx)
  const threadOf = remembered((rootId: Id<'messages'>) => showThreadOf(ctx, readMember, rootId))
  const showing = { viewer, channel, readMember, threadOf }
  return (message: Doc<'messages'>) => showMessage(ctx, showing, message)
}

async function showMessage(ctx: QueryCtx, showing: Showing, message: Doc<'messages'>): Promise<Message> {
  const { viewer, channel, readMember } = showing
  const { _id: messageId, body, format, system, rootId, pinnedBy, a2a } = message
  const thread = message.wasRepliedTo ? await findThread(ctx, messageId) : null
  const repliers = (thread?.inPerson ?? thread?.repliers)?.slice(0, SHOWN_REPLIERS) ?? []
  return {
    messageId,
    channelId: message.channelId,
    seq: system ? undefined : message.seq,
    postedAt: message.postedAt,
    editedAt: message.editedAt,
    deletedAt: message.deletedAt,
    author: await readMember(message.authorId),
    asRun: message.asRun,
    body,
    format,
    system,
    attachments: showAttachments(message.attachments, { restricted: channel.kind !== 'channel' }),
    previews: (message.previews ?? []).map(showPreview),
    reactions: message.wasReactedTo ? await showReactions(ctx, messageId, viewer._id, readMember) : [],
    deliveries: message.wasSentToAgents ? await showDeliveries(ctx, readMember, messageId) : undefined,
    mentionedTasks: message.mentionedTasks,
    mentionedRuns: message.mentionedRuns,
    addressedRuns: message.addressedRuns,
    a2aRuns: message.a2aRuns,
    a2a: a2a && { runId: a2a.runId, proposal: a2a.proposal && (await showProposal(showing, a2a.proposal)) },
    mentionsMe: format === 'markdown' && (body.includes(memberToken(viewer._id)) || mentionsEveryone(body)),
    pinned: pinnedBy && { by: await showName(readMember, pinnedBy) },
    replyTo: rootId,
    threadOf: rootId && message.inChannel ? await showing.threadOf(rootId) : undefined,
    replyCount: thread?.replyCount ?? 0,
    repliers: await Promise.all(repliers.map(readMember)),
    hasRunReply: thread?.inPerson && true,
    lastReplyAt: thread?.lastReplyAt,
    lastReplySeq: thread?.lastReplySeq,
  }
}

async function showDeliveries(ctx: QueryCtx, readMember: ReadMember, messageId: Id<'messages'>): Promise<Delivery[]> {
  const deliveries = await deliveriesOf(ctx, messageId)
  return Promise.all(
    deliveries.map(async ({ to, via, status, reason }) => ({
      to: await showName(readMember, to),
      via,
      status,
      reason,
    })),
  )
}

async function showProposal({ viewer, readMember }: Showing, proposal: Proposal): Promise<ThreadProposal> {
  const { askedOf, decidedBy, ...facts } = proposal
  const canDecide = facts.status === 'pending' && askedOf === viewer._id
  return { ...facts, canDecide, decidedBy: decidedBy && (await showName(readMember, decidedBy)) }
}

async function showThreadOf(ctx: QueryCtx, readMember: ReadMember, messageId: Id<'messages'>) {
  const root = await ctx.db.get(messageId)
  if (!root) return undefined
  // The window says "Message deleted" where there is no excerpt, so a message of files alone gets their names.
  const words = firstWords(root) || root.attachments.map(({ name }) => name).join(', ')
  const excerpt = root.deletedAt === undefined ? words || '…' : undefined
  return { messageId, author: await readMember(root.authorId), excerpt }
}

async function showName(readMember: ReadMember, memberId: Id<'members'>): Promise<MemberName> {
  return { memberId, name: (await readMember(memberId)).name }
}
