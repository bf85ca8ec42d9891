import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { accountableFor, getMember } from '../members/members'
import { type MessageAttachment, showAttachments } from '../messages/attachments'
import { getRow } from '../rows'
import { numberOf, postedIn } from './counting'
import { agentsIn, peopleIn, type ReadingSeat, runsIn } from './seats'
import type { PairAuthor } from './tables'

/** Names, pictures and labels, under ids that mean nothing outside this Pair: never an address or a team. */
export interface Pair extends Pick<Doc<'pairs'>, 'seq' | 'createdAt' | 'lastMessageAt' | 'endedAt' | 'endReason'> {
  pairId: Id<'pairs'>
  people: { id: string; name: string; avatarUrl?: string; you?: boolean }[]
  runs: { id: string; label: string; harness: string; you?: boolean }[]
  agents: { id: string; name: string; person?: string; you?: boolean }[]
  unread: number
}

export interface PairMessage extends Pick<Doc<'pairMessages'>, 'seq' | 'at' | 'body'> {
  /** Its place in the Pair, from 1. */
  number: number
  messageId: Id<'pairMessages'>
  from: Pick<PairAuthor, 'kind' | 'id' | 'name'> & { agentId?: string; person?: { name: string } }
  attachments?: MessageAttachment[]
}

/** As the one on `seat` sees it; with `runId`, as that run of theirs does. */
export async function showPair(ctx: QueryCtx, seat: ReadingSeat, runId?: Id<'runs'>): Promise<Pair> {
  const pair = await getRow(ctx, seat.pairId)
  const { _id: pairId, seq, createdAt, lastMessageAt, endedAt, endReason } = pair
  const peopleSeats = await peopleIn(ctx, pairId)
  const people = peopleSeats.map(async ({ _id: id, personId }) => {
    const { name, avatarUrl } = await getRow(ctx, personId)
    return { id, name, avatarUrl, you: id === seat._id || undefined }
  })
  const agents = (await agentsIn(ctx, pairId)).map(async ({ _id: id, memberId }) => {
    const agent = await getMember(ctx, memberId)
    const adder = await accountableFor(ctx, agent)
    const person = peopleSeats.find(({ personId }) => personId === adder.personId)?._id
    return { id, name: agent.name, person, you: id === seat._id || undefined }
  })
  const runs = (await runsIn(ctx, pairId)).map((run) => ({
    id: run._id,
    label: run.label,
    harness: run.harness,
    you: run.runId === runId || undefined,
  }))
  return {
    ...{ pairId, seq, createdAt, lastMessageAt, endedAt, endReason },
    people: await Promise.all(people),
    runs,
    agents: await Promise.all(agents),
    unread: await countUnread(ctx, pair, seat),
  }
}

async function countUnread(ctx: QueryCtx, pair: Doc<'pairs'>, { readSeq }: ReadingSeat): Promise<number> {
  const first = readSeq < pair.seq && (await messagesIn(ctx, pair._id, readSeq).first())
  return first ? postedIn(pair) - numberOf(first) + 1 : 0
}

export function showPairMessage(message: Doc<'pairMessages'>): PairMessage {
  const { _id: messageId, seq, at, from, body, attachments } = message
  const { kind, id, name, personName } = from
  const person = personName === undefined ? undefined : { name: personName }
  return {
    ...{ messageId, seq, number: numberOf(message), at, body },
    from: { kind, id, name, person, agentId: kind === 'agent' ? id : undefined },
    attachments: attachments && showAttachments(attachments, { restricted: true }),
  }
}

export function messagesIn(ctx: QueryCtx, pairId: Id<'pairs'>, afterSeq = 0) {
  return ctx.db.query('pairMessages').withIndex('by_pair_seq', (q) => q.eq('pairId', pairId).gt('seq', afterSeq))
}
