import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { getRow } from '../rows'
import { agentsIn, findAgentSeat, findPersonSeat, findRunSeat, MAX_SEATS, type Party, peopleIn, runsIn } from './seats'

export async function makePair(ctx: MutationCtx, party: Party): Promise<Doc<'pairs'>> {
  const pairId = await ctx.db.insert('pairs', { createdAt: Date.now(), seq: 0 })
  await seatParty(ctx, party, pairId)
  return getRow(ctx, pairId)
}

/** A run brings its person along; an agent doesn't bring whoever added it. What was said before is not unread. */
export async function seatParty(ctx: MutationCtx, party: Party, pairId: Id<'pairs'>): Promise<void> {
  const present = await Promise.all([peopleIn(ctx, pairId), runsIn(ctx, pairId), agentsIn(ctx, pairId)])
  if (present.flat().length >= MAX_SEATS - 1) refuse('conflict', 'This Pair is full.')
  const pair = await getRow(ctx, pairId)
  if (party.kind === 'agent') return seatAgent(ctx, party.member._id, pair)
  await seatPerson(ctx, party.person._id, pair)
  if (party.kind === 'run') await seatRun(ctx, party.run, party.person._id, pairId)
}

async function seatPerson(ctx: MutationCtx, personId: Id<'people'>, pair: Doc<'pairs'>): Promise<void> {
  const seat = await findPersonSeat(ctx, pair._id, personId)
  const fields = { pairId: pair._id, personId, readSeq: pair.seq, activityAt: pair.lastMessageAt ?? pair.createdAt }
  if (!seat) await ctx.db.insert('pairPeople', fields)
  else if (seat.leftAt !== undefined) await ctx.db.replace(seat._id, fields)
}

async function seatAgent(ctx: MutationCtx, memberId: Id<'members'>, pair: Doc<'pairs'>): Promise<void> {
  const seat = await findAgentSeat(ctx, pair._id, memberId)
  const fields = { pairId: pair._id, memberId, readSeq: pair.seq }
  if (!seat) await ctx.db.insert('pairAgents', fields)
  else if (seat.leftAt !== undefined) await ctx.db.replace(seat._id, fields)
}

async function seatRun(ctx: MutationCtx, run: Doc<'runs'>, personId: Id<'people'>, pairId: Id<'pairs'>): Promise<void> {
  const seat = await findRunSeat(ctx, pairId, run._id)
  if (seat) await ctx.db.patch(seat._id, { leftAt: undefined })
  else await ctx.db.insert('pairRuns', { pairId, runId: run._id, personId, label: run.label, harness: run.harness })
}
