import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { isAdmin } from '../members/members'
import { takeFitting } from '../rows'
import { postRoomLine } from './roomLines'

const MAX_SHOWN_PINS = 500

export async function pinMessage(ctx: MutationCtx, member: Doc<'members'>, message: Doc<'messages'>): Promise<void> {
  if (message.pinnedBy) return
  await ctx.db.patch(message._id, { pinnedAt: Date.now(), pinnedBy: member._id })
  await postRoomLine(ctx, member, message.channelId, { kind: 'pin', messageId: message._id })
}

export async function unpinMessage(ctx: MutationCtx, member: Doc<'members'>, message: Doc<'messages'>): Promise<void> {
  if (!message.pinnedBy) return
  if (message.pinnedBy !== member._id && !(await isAdmin(ctx, member))) {
    refuse('forbidden', 'Only whoever pinned a message, or an admin, can unpin it.')
  }
  await ctx.db.patch(message._id, { pinnedAt: undefined, pinnedBy: undefined })
}

export function pinsIn(ctx: QueryCtx, channelId: Id<'channels'>): Promise<Doc<'messages'>[]> {
  const pinned = ctx.db
    .query('messages')
    .withIndex('by_channel_pinnedAt', (q) => q.eq('channelId', channelId).gte('pinnedAt', 0))
    .order('desc')
  return takeFitting(pinned, MAX_SHOWN_PINS)
}
