import { type ObjectType, v } from 'convex/values'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { requireChannel } from '../channels/access'
import { noteDirectUse } from '../channels/directList'
import { requireWarningsHeeded } from '../channels/directRuns'
import { getHead, takeNextPlace } from '../channels/heads'
import { changeReadState, findReadState, ownChanged, reopenForEveryone } from '../channels/readStates'
import type { NamedRun } from '../channels/tables'
import { endTyping } from '../channels/typing'
import { countUnread, newAllowance } from '../channels/unread'
import { refuse } from '../functions/refuse'
import { refreshPreviews } from '../previews/previews'
import { requireMessageIn, requireStanding, rootOf } from './access'
import { MAX_BODY_BYTES, requireContent, requireFewNames } from './content'
import { requireAddressedRuns, requireMentionedWork, sendToRuns } from './namedWork'
import { indexWords } from './search'
import { vMessageFormat } from './tables'
import { tellMembers } from './telling'
import { countReplyIn, newestRepliesFirst } from './threads'
import { keepFiles, vUploadedFile } from './uploads'

export const postFields = {
  body: v.string(),
  format: v.optional(vMessageFormat),
  replyTo: v.optional(v.id('messages')),
  alsoInChannel: v.optional(v.boolean()),
  afterMessageId: v.optional(v.id('messages')),
  attachments: v.optional(v.array(vUploadedFile)),
  mentionedTasks: v.optional(v.array(v.id('tasks'))),
  mentionedRuns: v.optional(v.array(v.id('runs'))),
  acknowledgeWarning: v.optional(v.boolean()),
  relayed: v.optional(v.boolean()),
}
export type Post = ObjectType<typeof postFields>

/** A run posts with the rights of its speaker, who is then the `member`. */
export type Writer = { member: Doc<'members'>; asRun?: NamedRun; overA2a?: Pick<Doc<'messages'>, 'a2a' | 'a2aRuns'> }

export async function postMessage(
  ctx: MutationCtx,
  writer: Writer,
  channelId: Id<'channels'>,
  post: Post,
): Promise<Doc<'messages'>> {
  const { member, asRun } = writer
  const { body, format = 'markdown', attachments: files = [] } = post
  const channel = await requireChannel(ctx, member, channelId)
  requireContent(body, files.length, MAX_BODY_BYTES)
  requireFewNames(body, format)
  const rootId = await requireThread(ctx, channelId, post)
  const mentioned = await requireMentionedWork(ctx, member, post)
  const addressedRuns = await requireAddressedRuns(ctx, writer, channel, { body, format })
  const warned = asRun ? undefined : await requireWarningsHeeded(ctx, member, channel, post.acknowledgeWarning)
  const attachments = await keepFiles(ctx, asRun?.runId ?? member._id, files)

  const messageId = await ctx.db.insert('messages', {
    teamId: member.teamId,
    channelId,
    ...(await takeNextPlace(ctx, channelId, 'message')),
    rootId,
    inChannel: !rootId || post.alsoInChannel === true,
    authorId: member._id,
    asRun,
    body,
    format,
    attachments,
    ...mentioned,
    addressedRuns,
    relayed: post.relayed || undefined,
    ...writer.overA2a,
  })
  const message = await requireMessageIn(ctx, channelId, messageId)
  if (warned) await changeReadState(ctx, member._id, channelId, { warned })
  if (!asRun) await followOwnPost(ctx, message)
  if (channel.kind === 'direct') {
    await reopenForEveryone(ctx, channelId)
    await noteDirectUse(ctx, channelId)
  }
  await tellMembers(ctx, { message, channel })
  await record(ctx, message)
  await sendToRuns(ctx, writer, message, [...addressedRuns, ...(post.relayed ? [] : (channel.runs ?? []))])
  await refreshPreviews(ctx, message)
  return message
}

async function requireThread(ctx: QueryCtx, channelId: Id<'channels'>, { replyTo, afterMessageId }: Post) {
  if (!replyTo) return afterMessageId ? refuse('invalid', 'Pass afterMessageId only with replyTo.') : undefined
  const root = await rootOf(ctx, await requireMessageIn(ctx, channelId, replyTo))
  requireStanding(root)
  if (afterMessageId && afterMessageId !== ((await newestRepliesFirst(ctx, root._id).first()) ?? root)._id) {
    refuse('conflict', 'Another reply came first. Read the thread, then answer after its newest reply.')
  }
  return root._id
}

async function followOwnPost(ctx: MutationCtx, { authorId: memberId, channelId, seq }: Doc<'messages'>): Promise<void> {
  await endTyping(ctx, memberId, channelId)
  const { readSeq = 0, ownPast } = (await findReadState(ctx, memberId, channelId)) ?? {}
  const reader = { memberId, channelId, readSeq, ownPast }
  const unread = await countUnread(ctx, reader, await getHead(ctx, channelId), newAllowance())
  if (unread === 0) await changeReadState(ctx, memberId, channelId, { readSeq: seq })
}

/** The small rows that unread counts, threads and search read in place of the message. */
async function record(ctx: MutationCtx, message: Doc<'messages'>): Promise<void> {
  const { channelId, seq, rootId, authorId, postedAt, asRun } = message
  const { posted: number } = await getHead(ctx, channelId)
  await ctx.db.insert('messageMarks', {
    channelId,
    seq,
    number,
    rootId,
    authorId,
    postedAt,
    byRun: asRun !== undefined,
  })
  if (!asRun) await ownChanged(ctx, message, 1)
  if (rootId) await countReplyIn(ctx, rootId, message)
  await indexWords(ctx, message)
}
