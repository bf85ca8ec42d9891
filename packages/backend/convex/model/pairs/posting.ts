import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { timeAfter } from '../../lib/durations'
import { accountableFor } from '../members/members'
import { requireContent } from '../messages/content'
import { keepFiles, type UploadedFile, type UploadOwner } from '../messages/uploads'
import { nextNumber } from '../numbers'
import { getRow } from '../rows'
import { addRunMessage } from '../runs/waitingMessages'
import { postedIn } from './counting'
import { type Party, peopleIn, requireLive, runsIn, type Seat } from './seats'
import type { PairAuthor } from './tables'

// A list of 200 messages must stay below the 16 MiB that one answer may read.
const MAX_TEXT_BYTES = 50_000

export type PairPosted = { messageId: Id<'pairMessages'>; seq: number; notDelivered?: string[] }

export async function postToPair(
  ctx: MutationCtx,
  party: Party,
  { pair, seat }: { pair: Doc<'pairs'>; seat: Seat },
  { text: body, attachments: files = [] }: { text: string; attachments?: UploadedFile[] },
): Promise<PairPosted> {
  requireLive(pair)
  requireContent(body, files.length, MAX_TEXT_BYTES)
  const attachments = files.length > 0 ? await keepFiles(ctx, idOf(party), files) : undefined

  const { _id: pairId } = pair
  const seq = nextNumber(pair.seq)
  const number = postedIn(pair) + 1
  const at = timeAfter(pair.lastMessageAt ?? 0, Date.now())
  const from = await authorOf(ctx, party, seat)
  const messageId = await ctx.db.insert('pairMessages', { pairId, seq, number, at, from, body, attachments })
  await ctx.db.patch(pairId, { seq, posted: number, lastMessageAt: at })
  for (const person of await peopleIn(ctx, pairId)) await ctx.db.patch(person._id, { activityAt: at })
  if ('readSeq' in seat && seat.readSeq === pair.seq) await ctx.db.patch(seat._id, { readSeq: seq })

  const missed: string[] = []
  for (const { _id, runId, label } of await runsIn(ctx, pairId)) {
    if (_id === seat._id) continue
    if (!(await addRunMessage(ctx, await getRow(ctx, runId), { pairMessageId: messageId }))) missed.push(label)
  }
  return { messageId, seq, notDelivered: missed.length > 0 ? missed : undefined }
}

export function idOf(party: Party): UploadOwner {
  if (party.kind === 'run') return party.run._id
  return party.kind === 'agent' ? party.member._id : party.person._id
}

async function authorOf(ctx: MutationCtx, party: Party, { _id: id }: Seat): Promise<PairAuthor> {
  if (party.kind === 'person') return { kind: 'person', id, name: party.person.name }
  if (party.kind === 'run') return { kind: 'run', id, name: party.run.label, personName: party.person.name }
  return { kind: 'agent', id, name: party.member.name, personName: (await accountableFor(ctx, party.member)).name }
}
