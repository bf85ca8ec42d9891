import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { namedIn } from '../../lib/mentionTokens'
import { asksSomething } from '../../lib/questions'
import { memberIdsIn } from '../channels/access'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import type { Located } from './access'
import { findAlert } from './alerts'
import { hasPostedMore, lastWordsOf } from './lastWords'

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
  const { rootId, relayed, authorId, postedAt } = message
  if (relayed) return false
  const { kind, runs = [] } = channel
  const isGroup = kind !== 'direct' || (await memberIdsIn(ctx, channel._id)).length + runs.length > 2
  // A post that begins something in a channel reaches only those who chose to hear all.
  if (!isGroup || (!rootId && kind !== 'direct')) return true
  if (rootId && (await getRow(ctx, rootId)).authorId === agent._id) return true
  const own = await lastWordsOf(ctx, { authorId: agent._id }, message)
  if (!own) return false
  if (names(own, message)) return true
  // What an outsider asked there isn't the agent's question.
  if (own.relayed || namesAnyone(message)) return false
  if (await hasPostedMore(ctx, own, message, MOST_POSTS_A_DAY, postedAt - DAY_MS)) return false
  const isHeard = (await findAlert(ctx, own._id, authorId)) !== null
  if (isHeard) return asksSomething(message) || isWaiting(ctx, own, message)
  // It may still be the answer. A question is for somebody else, though: agents that each end with one to a person would
  // all wake one another.
  return asksSomething(own) && !asksSomething(message)
}

/** Whether whoever wrote these last words waits for the other's. */
async function isWaiting(ctx: QueryCtx, last: Message, other: Message, turns = MOST_POSTS_A_DAY): Promise<boolean> {
  if (asksSomething(last) || names(last, other)) return true
  const question = turns > 0 && (await lastWordsOf(ctx, other, last))
  if (!question || !asksSomething(question)) return false
  // An answer to the other's question leaves open what its writer waited for before.
  const before = await lastWordsOf(ctx, last, question)
  return before !== null && isWaiting(ctx, before, other, turns - 1)
}

function names({ body, format }: Message, { authorId, asRun }: Message): boolean {
  const { memberIds, runIds } = namedIn(body, format)
  return memberIds.includes(authorId) || runIds.includes(asRun?.runId ?? '')
}

function namesAnyone({ body, format }: Message): boolean {
  const { memberIds, runIds } = namedIn(body, format)
  return memberIds.length + runIds.length > 0
}
