import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import type { ReadMember } from '../members/memberRefs'

const MAX_REACTIONS = 300
const MAX_EMOJI_LENGTH = 64
const SHOWN_NAMES = 10

const PICTURE = String.raw`\p{Extended_Pictographic}[\p{Emoji_Modifier}\uFE0E\uFE0F\u{E0020}-\u{E007F}]*`
const ONE_EMOJI = new RegExp(
  String.raw`^(?:${PICTURE}(?:\u200D${PICTURE})*|\p{Regional_Indicator}{1,2}|[#*0-9]\uFE0F?\u20E3)$`,
  'u',
)

export type Reaction = { emoji: string; count: number; mine: boolean; names: string[] }

export async function addReaction(ctx: MutationCtx, memberId: Id<'members'>, messageId: Id<'messages'>, emoji: string) {
  const key = requireEmoji(emoji)
  const reactions = await reactionsTo(ctx, messageId)
  if (reactions.some((reaction) => reaction.memberId === memberId && keyOf(reaction.emoji) === key)) return
  if (reactions.length >= MAX_REACTIONS) refuse('conflict', `A message takes up to ${MAX_REACTIONS} reactions.`)
  await ctx.db.insert('reactions', { messageId, memberId, emoji })
  if (reactions.length === 0) await ctx.db.patch(messageId, { wasReactedTo: true })
}

export async function removeReaction(
  ctx: MutationCtx,
  memberId: Id<'members'>,
  messageId: Id<'messages'>,
  emoji: string,
): Promise<void> {
  const key = requireEmoji(emoji)
  const reactions = await reactionsTo(ctx, messageId)
  const own = reactions.find((reaction) => reaction.memberId === memberId && keyOf(reaction.emoji) === key)
  if (own) await ctx.db.delete(own._id)
}

/** In the order in which each emoji first came. */
export async function showReactions(
  ctx: QueryCtx,
  messageId: Id<'messages'>,
  viewerId: Id<'members'>,
  readMember: ReadMember,
): Promise<Reaction[]> {
  const shown = new Map<string, Reaction>()
  for (const { emoji, memberId } of await reactionsTo(ctx, messageId)) {
    const reaction = shown.get(keyOf(emoji)) ?? { emoji, count: 0, mine: false, names: [] }
    shown.set(keyOf(emoji), reaction)
    reaction.count++
    reaction.mine ||= memberId === viewerId
    if (reaction.names.length < SHOWN_NAMES) reaction.names.push((await readMember(memberId)).name)
  }
  return [...shown.values()]
}

export function reactionsTo(ctx: QueryCtx, messageId: Id<'messages'>): Promise<Doc<'reactions'>[]> {
  return ctx.db
    .query('reactions')
    .withIndex('by_message', (q) => q.eq('messageId', messageId))
    .take(MAX_REACTIONS)
}

function requireEmoji(emoji: string): string {
  if (emoji.length > MAX_EMOJI_LENGTH || !ONE_EMOJI.test(emoji)) refuse('invalid', 'Pass one emoji, such as 👍.')
  return keyOf(emoji)
}

/** Keyboards differ in whether they add the selector that asks for an emoji in colour. */
function keyOf(emoji: string): string {
  return emoji.replaceAll('\uFE0F', '')
}
