import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { namedIn } from '../../lib/mentionTokens'
import { memberIdsIn } from '../channels/access'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import type { Located } from './access'

// Further back, what an agent asked is no longer what it waits for.
const LATEST_MARKS = 50

type Message = Doc<'messages'>

/** Agents that such a message doesn't name would take an outsider's words for a member's, or thank each other without end. */
export async function mayMislead(ctx: QueryCtx, { message }: Located): Promise<boolean> {
  const isByAgent = message.asRun !== undefined || (await getMember(ctx, message.authorId)).kind === 'agent'
  return isByAgent || message.relayed === true
}

/** Whether an agent hears of such a message although it isn't named there: only another agent's answer to itself. */
export async function isMeantFor(
  ctx: QueryCtx,
  agent: Doc<'members'>,
  { message, channel }: Located,
): Promise<boolean> {
  const { rootId, relayed } = message
  if (relayed) return false
  const { kind, runs = [] } = channel
  const isGroup = kind !== 'direct' || (await memberIdsIn(ctx, channel._id)).length + runs.length > 2
  // A post that begins something in a channel reaches only those who chose to hear all.
  if (!isGroup || (!rootId && kind !== 'direct')) return true
  if (rootId && (await getRow(ctx, rootId)).authorId === agent._id) return true
  const own = await lastOf(ctx, agent, message)
  const named = own && namedIn(own.body, own.format)
  if (!named) return false
  return named.memberIds.includes(message.authorId) || named.runIds.includes(message.asRun?.runId ?? '')
}

/** What the agent wrote last in the message's thread, or else in its channel. */
async function lastOf(
  ctx: QueryCtx,
  agent: Doc<'members'>,
  { channelId, rootId, seq }: Message,
): Promise<Message | null> {
  const marks = await ctx.db
    .query('messageMarks')
    .withIndex('by_channel_author', (q) =>
      q.eq('channelId', channelId).eq('authorId', agent._id).eq('byRun', false).lt('seq', seq),
    )
    .order('desc')
    .take(LATEST_MARKS)
  const mark = marks.find((other) => other.rootId === rootId)
  if (!mark) return null
  const messages = ctx.db.query('messages')
  const there = rootId
    ? messages.withIndex('by_root_seq', (q) => q.eq('rootId', rootId).eq('seq', mark.seq))
    : messages.withIndex('by_channel_inChannel_seq', (q) =>
        q.eq('channelId', channelId).eq('inChannel', true).eq('seq', mark.seq),
      )
  return there.first()
}
