import { isRecord } from '@varlo/protocol/isRecord'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { getRow } from '../rows'
import { changeRun } from '../runs/lifecycle'

const MAX_DELIVERIES = 200
// With the reply that takes them along they fit in 100 kB, which is all that many servers take.
const MAX_UNHEARD = 8

export type Standing = Pick<Doc<'deliveries'>, 'via' | 'status' | 'reason'>
export type Subject = { messageId: Id<'messages'> } | { runId: Id<'runs'> }

/** The ids that an agent has read. */
export type Read = { messageIds: string[]; runIds: string[] }

/** What became of a message or a given run on its way `via`. False for one that has arrived: it stays so. */
export async function setDelivery(
  ctx: MutationCtx,
  subject: Subject,
  to: Id<'members'>,
  { via, status, reason }: Standing,
): Promise<boolean> {
  const delivery = await findDelivery(ctx, subject, to)
  if (delivery?.via !== via || delivery.status === 'sent' || delivery.status === 'seen') return false
  await changeStatus(ctx, delivery, status, reason)
  return true
}

/** What was said to a given run and surely didn't arrive waits for the next reply, which takes it along. */
export async function keepUnheard(
  ctx: MutationCtx,
  runId: Id<'runs'>,
  to: Id<'members'>,
  lost: Id<'givenMessages'>[],
): Promise<void> {
  const delivery = await findGivenDelivery(ctx, runId, to)
  if (!delivery || delivery.status === 'seen') return
  await ctx.db.patch(delivery._id, { unheard: [...(delivery.unheard ?? []), ...lost].slice(0, MAX_UNHEARD) })
}

export async function takeUnheard(ctx: MutationCtx, runId: Id<'runs'>, to: Id<'members'>) {
  const delivery = await findGivenDelivery(ctx, runId, to)
  if (delivery?.unheard) await ctx.db.patch(delivery._id, { unheard: undefined })
  return delivery?.unheard
}

export async function markSeen(ctx: MutationCtx, agent: Doc<'members'>, read: Read): Promise<void> {
  const messageIds = read.messageIds.flatMap((text) => ctx.db.normalizeId('messages', text) ?? [])
  const runIds = read.runIds.flatMap((text) => ctx.db.normalizeId('runs', text) ?? [])
  for (const subject of [...messageIds.map((messageId) => ({ messageId })), ...runIds.map((runId) => ({ runId }))]) {
    const delivery = await findDelivery(ctx, subject, agent._id)
    if (delivery && delivery.status !== 'seen') await changeStatus(ctx, delivery, 'seen')
  }
}

/** The messages and given runs that an answer holds, in whichever list or page; not those that it only refers to. */
export function readIn(answer: unknown, read: Read = { messageIds: [], runIds: [] }): Read {
  if (isWorded(answer)) read.messageIds.push(answer.messageId)
  else if (isRecord(answer) && isRecord(answer.given) && answer.given.messages) read.runIds.push(String(answer.runId))
  else if (typeof answer === 'object' && answer) for (const part of Object.values(answer)) readIn(part, read)
  return read
}

/** An id alone tells nothing of what was said. */
function isWorded(answer: unknown): answer is { messageId: string } {
  if (!isRecord(answer) || typeof answer.messageId !== 'string') return false
  return typeof (answer.body ?? answer.text ?? answer.preview) === 'string'
}

export function deliveriesOf(ctx: QueryCtx, messageId: Id<'messages'>): Promise<Doc<'deliveries'>[]> {
  return ctx.db
    .query('deliveries')
    .withIndex('by_message_to', (q) => q.eq('messageId', messageId))
    .take(MAX_DELIVERIES)
}

export function givenRunsOnTheirWay(ctx: QueryCtx, to: Id<'members'>): Promise<Doc<'agentDeliveries'>[]> {
  return ctx.db
    .query('agentDeliveries')
    .withIndex('by_agent_status', (q) => q.eq('to', to).eq('status', 'sending'))
    .take(MAX_DELIVERIES)
}

export function findDelivery(ctx: QueryCtx, subject: Subject, to: Id<'members'>) {
  if ('runId' in subject) return findGivenDelivery(ctx, subject.runId, to)
  return ctx.db
    .query('deliveries')
    .withIndex('by_message_to', (q) => q.eq('messageId', subject.messageId).eq('to', to))
    .first()
}

export function findGivenDelivery(ctx: QueryCtx, runId: Id<'runs'>, to: Id<'members'>) {
  return ctx.db
    .query('agentDeliveries')
    .withIndex('by_run_to', (q) => q.eq('runId', runId).eq('to', to))
    .first()
}

/** A run that waits though its delivery failed waits only for that to be sent again: an agent that asks has seen it. */
async function changeStatus(
  ctx: MutationCtx,
  delivery: Doc<'deliveries'> | Doc<'agentDeliveries'>,
  status: Standing['status'],
  reason?: string,
): Promise<void> {
  await ctx.db.patch(delivery._id, { status, reason })
  if (!('runId' in delivery)) return
  // An agent that asks for the run reads all that was said.
  if (status === 'seen') await takeUnheard(ctx, delivery.runId, delivery.to)
  if (delivery.status !== 'failed' || status === 'failed') return
  const run = await getRow(ctx, delivery.runId)
  if (run.state === 'waiting') await changeRun(ctx, run, { state: 'unknown', prompt: undefined })
}
