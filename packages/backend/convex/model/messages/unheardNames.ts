import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { encodeMentions } from '../../lib/mentions'
import { memberToken } from '../../lib/mentionTokens'
import { getChannel, isIn } from '../channels/access'
import { membersOf } from '../members/members'
import { alertsAbout } from './alerts'
import { mentionsBy } from './mentions'

/**
 * What a new post's writer should know where nobody offers names to pick from: a plain "@Name" in it told that member
 * nothing.
 */
export async function noteOnNames(ctx: QueryCtx, messageId: Id<'messages'>): Promise<string | undefined> {
  const message = await ctx.db.get(messageId)
  if (!message || message.format === 'html') return undefined
  const members = await membersOf(ctx, message.teamId)
  const candidates = members.map(({ _id: memberId, name, kind }) => ({ memberId, name, kind }))
  const { memberIds, mentionEveryone } = encodeMentions(message.body, candidates)
  if (mentionEveryone) return undefined
  const named = new Set<string>(memberIds)
  const told = [...(await mentionsBy(ctx, messageId)), ...(await alertsAbout(ctx, messageId))]
  const heard = new Set([message.authorId, ...told.map(({ memberId }) => memberId)])
  const channel = await getChannel(ctx, message.channelId)
  const unheard: Doc<'members'>[] = []
  for (const member of members) {
    if (named.has(member._id) && !heard.has(member._id) && (await isIn(ctx, member, channel))) unheard.push(member)
  }
  if (unheard.length === 0) return undefined
  const tokens = unheard.map(({ _id, name }) => `${memberToken(_id)} for @${name}`).join(', ')
  return `A plain "@name" reaches nobody. Write ${tokens}: messages.edit changes this message.`
}
