import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { encodeMentions } from '../../lib/mentions'
import { memberToken } from '../../lib/mentionTokens'
import { quotedStretches } from '../../lib/quotedText'
import { getChannel, isIn } from '../channels/access'
import { membersOf } from '../members/members'
import { alertsAbout } from './alerts'
import { mentionsBy } from './mentions'

/** Whatever its writer meant as a token. A real one holds an id alone. */
const WRITTEN_TOKEN = /<@(run:)?([^<>\n]{1,100})>/g

/**
 * What a new post's writer should know where nobody offers names to pick from: a plain "@Name" in it told that member
 * nothing, and neither did a token that holds no member's or run's id.
 */
export async function noteOnNames(ctx: QueryCtx, messageId: Id<'messages'>): Promise<string | undefined> {
  const message = await ctx.db.get(messageId)
  if (!message || message.format === 'html') return undefined
  const members = await membersOf(ctx, message.teamId)
  const lost = lostTokens(ctx, message.body, members)
  const unheard = await plainlyNamed(ctx, message, members)
  const meant = [...new Set([...unheard, ...lost.flatMap(({ member }) => member ?? [])])]
  const sentences = [
    ...new Set(lost.map(({ token }) => `${token} reaches nobody.`)),
    ...(unheard.length > 0 ? ['A plain "@name" reaches nobody.'] : []),
  ]
  if (sentences.length === 0) return undefined
  const advice =
    meant.length > 0
      ? `Write ${meant.map(({ _id, name }) => `${memberToken(_id)} for @${name}`).join(', ')}`
      : 'teams.members has the ids of members, and runs.live those of runs'
  return `${sentences.join(' ')} ${advice}: messages.edit changes this message.`
}

/** With the member that each was probably meant for. */
function lostTokens(ctx: QueryCtx, body: string, members: Doc<'members'>[]) {
  const quoted = quotedStretches(body)
  const tokens = Array.from(body.matchAll(WRITTEN_TOKEN), ({ 0: token, 1: run, 2: word = '', index }) => ({
    token,
    isRun: run !== undefined,
    word,
    isQuoted: quoted.some(({ start, end }) => start <= index && index < end),
  }))
  return tokens
    .filter(({ isRun, word, isQuoted }) => {
      const names = isRun ? ctx.db.normalizeId('runs', word) !== null : members.some(({ _id }) => _id === word)
      return !names && !isQuoted && word.toLowerCase() !== 'everyone'
    })
    .map(({ token, word }) => {
      const name = word.toLowerCase().replace(/^@/, '')
      return { token, member: members.find((member) => member.agentId === word || member.name.toLowerCase() === name) }
    })
}

async function plainlyNamed(ctx: QueryCtx, message: Doc<'messages'>, members: Doc<'members'>[]) {
  const candidates = members.map(({ _id: memberId, name, kind }) => ({ memberId, name, kind }))
  const { memberIds, mentionEveryone } = encodeMentions(message.body, candidates)
  if (mentionEveryone) return []
  const named = new Set<string>(memberIds)
  const told = [...(await mentionsBy(ctx, message._id)), ...(await alertsAbout(ctx, message._id))]
  const heard = new Set([message.authorId, ...told.map(({ memberId }) => memberId)])
  const channel = await getChannel(ctx, message.channelId)
  const unheard: Doc<'members'>[] = []
  for (const member of members) {
    if (named.has(member._id) && !heard.has(member._id) && (await isIn(ctx, member, channel))) unheard.push(member)
  }
  return unheard
}
