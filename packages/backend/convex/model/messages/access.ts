import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { readableChannel, refuseNotFound } from '../channels/access'
import { refuse } from '../functions/refuse'
import { getMember, isAdmin } from '../members/members'

export type Located = { message: Doc<'messages'>; channel: Doc<'channels'> }

export async function findMessage(ctx: QueryCtx, member: Doc<'members'>, messageId: Id<'messages'>) {
  const message = await ctx.db.get(messageId)
  const channel = message && (await readableChannel(ctx, member, message.channelId))
  return message && channel && { message, channel }
}

/** A message or reply that can be acted on: neither the placeholder of a deleted one nor a line of the room. */
export async function requireMessage(
  ctx: QueryCtx,
  member: Doc<'members'>,
  messageId: Id<'messages'>,
): Promise<Located> {
  const found = (await findMessage(ctx, member, messageId)) ?? refuseNotFound()
  requireStanding(found.message)
  return found
}

export async function requireOwnMessage(ctx: QueryCtx, member: Doc<'members'>, messageId: Id<'messages'>) {
  const found = await requireMessage(ctx, member, messageId)
  return found.message.authorId === member._id ? found : refuse('forbidden', 'Only its author can change a message.')
}

/** For a channel that the caller is known to be in. */
export async function requireMessageIn(ctx: QueryCtx, channelId: Id<'channels'>, messageId: Id<'messages'>) {
  const message = await ctx.db.get(messageId)
  return message?.channelId === channelId ? message : refuseNotFound()
}

export function requireStanding(message: Doc<'messages'>): void {
  if (message.deletedAt !== undefined) refuseNotFound()
  if (message.system) refuse('invalid', "That's a line that the room wrote, not a message.")
}

export async function mayDelete(ctx: QueryCtx, member: Doc<'members'>, { authorId }: { authorId: Id<'members'> }) {
  return authorId === member._id || (await getMember(ctx, authorId)).addedBy === member._id || isAdmin(ctx, member)
}

/** A reply stands for the first message of its thread, which stays for as long as it has replies. */
export async function rootOf(ctx: QueryCtx, message: Doc<'messages'>): Promise<Doc<'messages'>> {
  return message.rootId ? requireMessageIn(ctx, message.channelId, message.rootId) : message
}
