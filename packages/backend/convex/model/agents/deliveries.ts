import { isRecord } from '@varlo/protocol/isRecord'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'

const MAX_DELIVERIES = 200

/** An agent that checks in finds the message among its alerts; the delivery tells the writer where it stands. */
export async function sendToAgent(ctx: MutationCtx, agent: Doc<'members'>, messageId: Id<'messages'>): Promise<void> {
  if (agent.reach !== 'checks_in' || (await findDelivery(ctx, messageId, agent._id))) return
  await ctx.db.insert('deliveries', { messageId, to: agent._id, via: agent.reach, status: 'waiting' })
  await ctx.db.patch(messageId, { wasSentToAgents: true })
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

function findDelivery(ctx: QueryCtx, messageId: Id<'messages'>, to: Id<'members'>) {
  return ctx.db
    .query('deliveries')
    .withIndex('by_message_to', (q) => q.eq('messageId', messageId).eq('to', to))
    .first()
}
