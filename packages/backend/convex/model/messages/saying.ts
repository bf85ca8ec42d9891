import { type ObjectType, v } from 'convex/values'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { findPlace, type Place, placeWords } from '../channels/places'
import { refuse } from '../functions/refuse'
import { getMember } from '../members/members'
import { runHasScope, speakerOf } from '../runs/rights'
import { findMessage } from './access'
import { postMessage } from './posting'
import { vUploadedFile } from './uploads'

// The place and the message are texts as an agent wrote them, so that a wrong one is refused in words it can act on.
export const sayFields = {
  text: v.string(),
  in: v.optional(v.string()),
  replyTo: v.optional(v.string()),
  attachments: v.optional(v.array(vUploadedFile)),
}
export type Saying = ObjectType<typeof sayFields>

export type Said = {
  label: string
  place: string
  messageId: Id<'messages'> | Id<'pairMessages'>
  notDelivered?: string[]
}

type Target = Place & { alsoInChannel?: boolean }

/** Posts as the run, with the rights of its speaker. */
export async function sayAsRun(
  ctx: MutationCtx,
  run: Doc<'runs'>,
  saying: Saying,
  noSuchPlace?: string,
): Promise<Said> {
  const memberId = speakerOf(run)
  if (run.endedAt !== undefined || !memberId) refuse('conflict', 'This run has ended.')
  const member = await getMember(ctx, memberId)
  if (!(await runHasScope(ctx, run, 'messages.post'))) {
    refuse('forbidden', `This run posts as ${member.name}, whose keys lack messages.post.`)
  }
  const named = requireWhere(saying)
  const place =
    (await findWhere(ctx, member, saying)) ??
    refuse('not_found', noSuchPlace ?? `There is no ${named} here that ${member.name} is in.`)
  const { messageId: replyTo, alsoInChannel } = place
  const post = { body: saying.text, replyTo, alsoInChannel, attachments: saying.attachments }
  const message = await postMessage(ctx, { member, asRun: { runId: run._id, label: run.label } }, place.channelId, post)
  return { label: run.label, place: await placeWords(ctx, place), messageId: message._id }
}

/** Where the run asked to post, as it wrote it. */
export function requireWhere({ in: place, replyTo }: Saying): string {
  if (replyTo) return `place with message ${replyTo}`
  return place?.trim() || refuse('invalid', 'Say where: name a place or the message to answer.')
}

async function findWhere(ctx: QueryCtx, member: Doc<'members'>, saying: Saying): Promise<Target | null> {
  if (!saying.replyTo) {
    const channel = await findPlace(ctx, saying.in ?? '', member)
    return channel && { channelId: channel._id }
  }
  const messageId = ctx.db.normalizeId('messages', saying.replyTo)
  const answered = messageId && (await findMessage(ctx, member, messageId))
  if (!answered) return null
  // A direct message is one conversation: an answer that stood only in a thread would go unseen there.
  const alsoInChannel = answered.channel.kind === 'direct' && !answered.message.rootId
  return { channelId: answered.channel._id, messageId, alsoInChannel }
}
