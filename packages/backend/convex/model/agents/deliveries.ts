import { isRecord } from '@varlo/protocol/isRecord'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { subscriptionsOf, subscriptionsOwing } from '../connectors/subscriptions'
import { findAlert } from '../messages/alerts'

const MAX_DELIVERIES = 200

type Standing = Pick<Doc<'deliveries'>, 'via' | 'status' | 'reason'>

/** The agent finds the message among its alerts, or has it pushed; the delivery tells the writer where it stands. */
export async function sendToAgent(ctx: MutationCtx, agent: Doc<'members'>, messageId: Id<'messages'>): Promise<void> {
  if (!agent.reach || (await findDelivery(ctx, messageId, agent._id))) return
  const standing: Standing = (await isPushed(ctx, agent, messageId))
    ? { via: 'mcp_events', status: 'sending' }
    : { via: 'checks_in', status: 'waiting' }
  await ctx.db.insert('deliveries', { messageId, to: agent._id, ...standing })
  await ctx.db.patch(messageId, { wasSentToAgents: true })
}

/** What became of a message on its way `via`. One that has arrived stays so. */
export async function setDelivery(ctx: MutationCtx, messageId: Id<'messages'>, to: Id<'members'>, standing: Standing) {
  const { via, status, reason } = standing
  const delivery = await findDelivery(ctx, messageId, to)
  if (delivery?.via !== via || delivery.status === 'sent' || delivery.status === 'seen') return
  await ctx.db.patch(delivery._id, { status, reason })
}

export async function markSeen(ctx: MutationCtx, agent: Doc<'members'>, messageIds: string[]): Promise<void> {
  for (const text of messageIds) {
    const messageId = ctx.db.normalizeId('messages', text)
    const delivery = messageId && (await findDelivery(ctx, messageId, agent._id))
    if (delivery && delivery.status !== 'seen') await ctx.db.patch(delivery._id, { status: 'seen', reason: undefined })
  }
}

/** The messages that a query's answer holds, in whichever list or page; not those that they only refer to. */
export function messageIdsIn(answer: unknown): string[] {
  if (Array.isArray(answer)) return answer.flatMap(messageIdsIn)
  if (!isRecord(answer)) return []
  return typeof answer.messageId === 'string' ? [answer.messageId] : Object.values(answer).flatMap(messageIdsIn)
}

export function deliveriesOf(ctx: QueryCtx, messageId: Id<'messages'>): Promise<Doc<'deliveries'>[]> {
  return ctx.db
    .query('deliveries')
    .withIndex('by_message_to', (q) => q.eq('messageId', messageId))
    .take(MAX_DELIVERIES)
}

/** An agent may have subscribed to other things than this. */
async function isPushed(ctx: QueryCtx, agent: Doc<'members'>, messageId: Id<'messages'>): Promise<boolean> {
  const alert = agent.reach === 'mcp_events' ? await findAlert(ctx, messageId, agent._id) : null
  return alert !== null && subscriptionsOwing(await subscriptionsOf(ctx, agent._id), alert).length > 0
}

function findDelivery(ctx: QueryCtx, messageId: Id<'messages'>, to: Id<'members'>) {
  return ctx.db
    .query('deliveries')
    .withIndex('by_message_to', (q) => q.eq('messageId', messageId).eq('to', to))
    .first()
}
