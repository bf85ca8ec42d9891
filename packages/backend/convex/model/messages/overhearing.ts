import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { namedIn } from '../../lib/mentionTokens'
import { asksSomething } from '../../lib/questions'
import { memberIdsIn } from '../channels/access'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import type { Located } from './access'
import { hasPostedMore, lastWordsOf, type Writer } from './lastWords'

// After more than these in one place, only its name reaches an agent: two that always ask back would never stop.
const MOST_POSTS_A_DAY = 5

type Message = Doc<'messages'>

/** Agents that such a message doesn't name would take an outsider's words for a member's, or thank each other without end. */
export async function mayMislead(ctx: QueryCtx, { message }: Located): Promise<boolean> {
  const isByAgent = message.asRun !== undefined || (await getMember(ctx, message.authorId)).kind === 'agent'
  return isByAgent || message.relayed === true
}

/** Whether an agent hears of such a message although it isn't named there: only what another agent says to it. */
export async function isMeantFor(
  ctx: QueryCtx,
  agent: Doc<'members'>,
  { message, channel }: Located,
): Promise<boolean> {
  const { rootId, relayed, postedAt } = message
  if (relayed) return false
  const { kind, runs = [] } = channel
  const isGroup = kind !== 'direct' || (await memberIdsIn(ctx, channel._id)).length + runs.length > 2
  // A post that begins something in a channel reaches only those who chose to hear all.
  if (!isGroup || (!rootId && kind !== 'direct')) return true
  if (rootId && (await getRow(ctx, rootId)).authorId === agent._id) return true
  const self = { authorId: agent._id }
  const own = await lastWordsOf(ctx, self, message)
  if (!own) return false
  if (names(own, message)) return true
  const isTalkative = await hasPostedMore(ctx, self, message, MOST_POSTS_A_DAY, postedAt - DAY_MS)
  if (isTalkative || namesAnyone(message)) return false
  if (await isWaiting(ctx, message, own, message)) return true
  // Whoever has answered a question or a request is asked the next one, too.
  return asksSomething(message) && isWaiting(ctx, message, await lastWordsOf(ctx, message, message, own.seq), own)
}

/** Whether whoever wrote these last words waits for the other's, in the same thread or channel as the message. */
async function isWaiting(
  ctx: QueryCtx,
  message: Message,
  last: Message | null,
  other: Writer,
  turns = MOST_POSTS_A_DAY,
): Promise<boolean> {
  if (!last || last.relayed || turns === 0) return false
  if (asksSomething(last) || names(last, other)) return true
  const question = await lastWordsOf(ctx, other, message, last.seq)
  if (!question || !asksSomething(question)) return false
  // An answer to the other's question leaves open what its writer waited for before.
  return isWaiting(ctx, message, await lastWordsOf(ctx, last, message, question.seq), other, turns - 1)
}

function names({ body, format }: Message, { authorId, asRun }: Writer): boolean {
  const { memberIds, runIds } = namedIn(body, format)
  return memberIds.includes(authorId) || runIds.includes(asRun?.runId ?? '')
}

function namesAnyone({ body, format }: Message): boolean {
  const { memberIds, runIds } = namedIn(body, format)
  return memberIds.length + runIds.length > 0
}
