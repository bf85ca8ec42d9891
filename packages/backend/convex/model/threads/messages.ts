import { type BridgeMessageOf, THREAD_MESSAGE_LENGTH_MAX, ZOZU_MESSAGE_PREFIX } from '@varlo/protocol'
import { cutWhole } from '@varlo/protocol/cutWhole'
import type { PaginationOptions, PaginationResult } from 'convex/server'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { findQueued, queueToBridge, withdraw } from '../bridge/inbox'
import { refuseNotFound } from '../channels/access'
import { refuse } from '../functions/refuse'
import { type MemberRef, memberReader, named } from '../members/memberRefs'
import { keepFiles, type UploadedFile } from '../messages/uploads'
import { findRow, takeFitting } from '../rows'
import { linkedFiles } from '../runs/deliveries'
import { acceptControl } from '../runs/lifecycle'
import { requireDriver } from '../surfaces/control'
import { addSuggestion, requireMaySuggest } from '../surfaces/suggestions'
import { requireSteerable, threadSurface } from './surface'
import { requireFeature, type Thread } from './threads'

// Everyone who has the thread open reads all waiting suggestions at once.
const MAX_SUGGESTION_LENGTH = 10_000
const MOST_UNCONFIRMED = 100
const MOST_UNCONFIRMED_BYTES = 500_000

type Member = Doc<'members'>
type NewMessage = { text: string; attachments?: UploadedFile[]; suggestedBy?: Id<'members'> }

export interface SentMessage {
  messageId: Id<'threadMessages'>
  at: number
  by: MemberRef
  text: string
  suggestedBy?: MemberRef
  status: Doc<'threadMessages'>['status']
  error?: string
}

/** One of the viewer's own that hasn't arrived. */
export interface PendingMessage {
  messageId: Id<'threadMessages'>
  text: string
  files?: string[]
  status: 'queued' | 'failed'
  error?: string
}

export async function sendIntoThread(ctx: MutationCtx, member: Member, thread: Thread, message: NewMessage) {
  const { runId, machine, threadRef } = thread
  const { text, attachments: uploads = [], suggestedBy } = message
  await requireMayWrite(ctx, member, thread)
  if (uploads.length > 0) requireFeature(thread, 'thread_attachments')
  requireText(text, THREAD_MESSAGE_LENGTH_MAX, uploads.length > 0)
  const attachments = uploads.length > 0 ? await keepFiles(ctx, member._id, uploads) : undefined
  const row = { runId, at: Date.now(), by: member._id, text, suggestedBy, attachments }
  const messageId = await ctx.db.insert('threadMessages', { ...row, status: 'queued', pending: true })
  const seq = await queueToBridge(ctx, machine, {
    type: 'send_thread_message',
    threadRef,
    messageId,
    from: named(member),
    text,
    attachments: attachments && linkedFiles(attachments, attachments.length),
  })
  await ctx.db.patch(messageId, { seq })
  await acceptControl(ctx, runId, member)
  return messageId
}

export async function interruptThread(ctx: MutationCtx, member: Member, thread: Thread): Promise<void> {
  await requireMayWrite(ctx, member, thread)
  await queueToBridge(ctx, thread.machine, {
    type: 'interrupt_thread',
    threadRef: thread.threadRef,
    from: named(member),
  })
}

export async function suggestMessage(ctx: MutationCtx, member: Member, thread: Thread, text: string): Promise<void> {
  await requireMaySuggest(ctx, member, threadSurface(thread))
  requireSteerable(thread)
  requireFeature(thread, 'thread_messages')
  requireText(text, MAX_SUGGESTION_LENGTH)
  await addSuggestion(ctx, member, thread.runId, text)
}

export async function sentMessagesPage(
  ctx: QueryCtx,
  { runId }: Thread,
  paginationOpts: PaginationOptions,
): Promise<PaginationResult<SentMessage>> {
  const memberRef = memberReader(ctx)
  const result = await ctx.db
    .query('threadMessages')
    .withIndex('by_run', (q) => q.eq('runId', runId))
    .order('desc')
    .paginate(paginationOpts)
  const rows = result.page.map(async ({ _id: messageId, at, by, text, suggestedBy, status, error }) => ({
    ...{ messageId, at, text, status, error },
    by: await memberRef(by),
    suggestedBy: suggestedBy && (await memberRef(suggestedBy)),
  }))
  return { ...result, page: await Promise.all(rows) }
}

/** One that T3 Code has queued stays so here until its item comes. */
export async function takeMessageResult(
  ctx: MutationCtx,
  thread: Thread,
  result: BridgeMessageOf<'thread_message_result'>,
) {
  const message = await findSentMessage(ctx, thread.runId, ZOZU_MESSAGE_PREFIX + result.messageId)
  if (!message || message.status === 'sent') return
  if (result.status === 'sent') return messageArrived(ctx, message)
  const error = result.error && cutWhole(result.error, 300)
  await ctx.db.patch(message._id, { status: result.status, error, seq: undefined })
}

export function messageArrived(ctx: MutationCtx, { _id }: Doc<'threadMessages'>): Promise<void> {
  return ctx.db.patch(_id, { status: 'sent', error: undefined, seq: undefined, pending: undefined })
}

/** Oldest first. */
export async function pendingMessagesOf(ctx: QueryCtx, member: Member, { runId }: Thread): Promise<PendingMessage[]> {
  const own = ctx.db
    .query('threadMessages')
    .withIndex('by_run_pending', (q) => q.eq('runId', runId).eq('pending', true).eq('by', member._id))
  return (await takeFitting(own, MOST_UNCONFIRMED, MOST_UNCONFIRMED_BYTES)).flatMap((message) => {
    const { _id: messageId, text, attachments, status, error } = message
    return status === 'sent' ? [] : [{ messageId, text, files: attachments?.map(({ name }) => name), status, error }]
  })
}

/** Its writer has seen that it didn't arrive. */
export async function putAwayMessage(ctx: MutationCtx, member: Member, messageId: Id<'threadMessages'>): Promise<void> {
  const message = await ctx.db.get(messageId)
  if (message?.by !== member._id) refuseNotFound()
  if (message.status === 'queued') refuse('conflict', 'This message is still on its way.')
  await ctx.db.patch(messageId, { pending: undefined })
}

/** Its run has ended, and nothing that waits for the end of a turn is sent any more. */
export async function failWaitingMessages(ctx: MutationCtx, { runId, machineId }: Thread): Promise<void> {
  const waiting = ctx.db
    .query('threadMessages')
    .withIndex('by_run_pending', (q) => q.eq('runId', runId).eq('pending', true))
  for (const { _id, status, seq } of await takeFitting(waiting, MOST_UNCONFIRMED, MOST_UNCONFIRMED_BYTES)) {
    if (status !== 'queued') continue
    if (seq !== undefined) await withdraw(ctx, machineId, seq)
    await ctx.db.patch(_id, { status: 'failed', error: 'run_stopped', seq: undefined })
  }
}

/** A bridge that dies with a message in hand never repeats it. Should it have arrived, its item puts this right. */
export async function failLostMessages(ctx: MutationCtx, { runId, machine }: Thread): Promise<void> {
  const unconfirmed = ctx.db.query('threadMessages').withIndex('by_run_seq', (q) => q.eq('runId', runId).gt('seq', 0))
  for (const { _id, seq = 0 } of await takeFitting(unconfirmed, MOST_UNCONFIRMED, MOST_UNCONFIRMED_BYTES)) {
    if (machine.unlinkedAt === undefined && (await findQueued(ctx, machine._id, seq))) continue
    await ctx.db.patch(_id, { status: 'failed', error: 'Its machine stopped before it was sent.', seq: undefined })
  }
}

/** By the id that it has in T3 Code. */
export async function findSentMessage(ctx: QueryCtx, runId: Id<'runs'>, messageRef: string | undefined) {
  if (!messageRef?.startsWith(ZOZU_MESSAGE_PREFIX)) return null
  const message = await findRow(ctx, 'threadMessages', messageRef.slice(ZOZU_MESSAGE_PREFIX.length))
  return message?.runId === runId ? message : null
}

async function requireMayWrite(ctx: QueryCtx, member: Member, thread: Thread): Promise<void> {
  requireSteerable(thread)
  await requireDriver(ctx, member, thread.run)
  requireFeature(thread, 'thread_messages')
}

function requireText(text: string, maxLength: number, mayBeBlank = false): void {
  if (!mayBeBlank && !text.trim()) refuse('invalid', 'Enter a message.')
  if (text.length > maxLength) refuse('invalid', `Use at most ${maxLength} characters.`)
}
