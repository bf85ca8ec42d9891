import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { makeCode } from '../pairs/codes'
import { makePair, seatParty } from '../pairs/joining'
import { MAX_PAIRS, type RunParty, refuseNoPair, requirePair, seatsOfPerson, seatsOfRun } from '../pairs/seats'
import { type Pair, showPair } from '../pairs/showing'
import { getRow } from '../rows'

export type RunsPair = Pair & { label: string }

export async function partyOf(ctx: QueryCtx, { personId, runId }: Doc<'joinedRuns'>): Promise<RunParty> {
  return { kind: 'run', person: await getRow(ctx, personId), run: await getRow(ctx, runId) }
}

/** The run's seat in the Pair named, or else in its only one. */
export async function findSeatOfRun(ctx: QueryCtx, runId: Id<'runs'>, pairId?: Id<'pairs'>) {
  const seats = await seatsOfRun(ctx, runId)
  if (pairId) return seats.find((seat) => seat.pairId === pairId)
  if (seats.length > 1) refuse('invalid', `This run is in several Pairs. Name one: ${pairIdsOf(seats)}.`)
  return seats[0]
}

export async function codeForRun(ctx: MutationCtx, party: RunParty, wanted: { pairId?: Id<'pairs'>; new?: boolean }) {
  if (wanted.new && wanted.pairId) refuse('invalid', 'Ask for a new Pair or name one, not both.')
  const seat = wanted.new ? undefined : await findSeatOfRun(ctx, party.run._id, wanted.pairId)
  if (!seat && wanted.pairId) refuseNoPair()
  const pair = seat ? await getRow(ctx, seat.pairId) : await makePair(ctx, party)
  return { ...(await makeCode(ctx, pair)), pairId: pair._id }
}

/** Into a live Pair of the person's where a run of theirs has been. */
export async function resumePair(ctx: MutationCtx, party: RunParty, pairId?: Id<'pairs'>): Promise<Id<'pairs'>> {
  const fitting: Doc<'pairPeople'>[] = []
  for (const seat of await seatsOfPerson(ctx, party.person._id).take(MAX_PAIRS)) {
    if ((!pairId || seat.pairId === pairId) && (await mayResume(ctx, seat))) fitting.push(seat)
  }
  if (fitting.length > 1) refuse('invalid', `You're in several live Pairs. Name one: ${pairIdsOf(fitting)}.`)
  const chosen = fitting[0] ?? refuse('not_found', "You're in no live Pair.")
  await seatParty(ctx, party, chosen.pairId)
  return chosen.pairId
}

export async function showPairToRun(ctx: QueryCtx, { person, run }: RunParty, pairId: Id<'pairs'>): Promise<RunsPair> {
  const { seat } = await requirePair(ctx, { kind: 'person', person }, pairId)
  return { ...(await showPair(ctx, seat, run._id)), label: run.label }
}

async function mayResume(ctx: QueryCtx, { pairId, personId }: Doc<'pairPeople'>): Promise<boolean> {
  const earlierRun = await ctx.db
    .query('pairRuns')
    .withIndex('by_pair_person', (q) => q.eq('pairId', pairId).eq('personId', personId))
    .first()
  return earlierRun !== null && (await getRow(ctx, pairId)).endedAt === undefined
}

function pairIdsOf(seats: { pairId: Id<'pairs'> }[]): string {
  return seats.map(({ pairId }) => pairId).join(', ')
}
