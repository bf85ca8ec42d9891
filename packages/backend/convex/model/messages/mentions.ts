import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { MAX_MEMBERS } from '../members/members'

const MAX_MARKED_AT_ONCE = 1_000

export async function addMention(ctx: MutationCtx, memberId: Id<'members'>, message: Doc<'messages'>): Promise<void> {
  const { _id: messageId, channelId, seq } = message
  if (await findMention(ctx, memberId, messageId)) return
  await ctx.db.insert('mentions', { memberId, channelId, seq, messageId, seen: false })
}

export async function markMentionsSeen(ctx: MutationCtx, memberId: Id<'members'>, messageIds: Id<'messages'>[]) {
  if (messageIds.length > MAX_MARKED_AT_ONCE) refuse('invalid', `Name at most ${MAX_MARKED_AT_ONCE} messages.`)
  for (const messageId of messageIds) {
    const mention = await findMention(ctx, memberId, messageId)
    if (mention && !mention.seen) await ctx.db.patch(mention._id, { seen: true })
  }
}

export function mentionsBy(ctx: QueryCtx, messageId: Id<'messages'>): Promise<Doc<'mentions'>[]> {
  return ctx.db
    .query('mentions')
    .withIndex('by_message_member', (q) => q.eq('messageId', messageId))
    .take(MAX_MEMBERS)
}

function findMention(ctx: QueryCtx, memberId: Id<'members'>, messageId: Id<'messages'>) {
  return ctx.db
    .query('mentions')
    .withIndex('by_message_member', (q) => q.eq('messageId', messageId).eq('memberId', memberId))
    .first()
}
