import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { getRow } from '../rows'

/** People, runs and agents together. */
export const MAX_SEATS = 50
export const MAX_PAIRS = 200

export type Party =
  | { kind: 'person'; person: Doc<'people'> }
  | { kind: 'agent'; member: Doc<'members'> }
  | { kind: 'run'; person: Doc<'people'>; run: Doc<'runs'> }

export type RunParty = Extract<Party, { kind: 'run' }>
export type ReadingParty = Exclude<Party, { kind: 'run' }>
export type ReadingSeat = Doc<'pairPeople'> | Doc<'pairAgents'>
export type Seat = ReadingSeat | Doc<'pairRuns'>

export async function requirePair(
  ctx: QueryCtx,
  party: ReadingParty,
  pairId: Id<'pairs'>,
): Promise<{ pair: Doc<'pairs'>; seat: ReadingSeat }> {
  const seat = await (party.kind === 'person'
    ? findPersonSeat(ctx, pairId, party.person._id)
    : findAgentSeat(ctx, pairId, party.member._id))
  if (!seat || seat.leftAt !== undefined) refuseNoPair()
  return { pair: await getRow(ctx, pairId), seat }
}

export function refuseNoPair(): never {
  return refuse('not_found', "You're not in that Pair.")
}

export function requireLive(pair: Doc<'pairs'>): void {
  if (pair.endedAt !== undefined) refuse('conflict', 'This Pair has ended.')
}

// The three below also find the seat of one who left: who comes back gets the same.

export function findPersonSeat(ctx: QueryCtx, pairId: Id<'pairs'>, personId: Id<'people'>) {
  return ctx.db
    .query('pairPeople')
    .withIndex('by_pair_person', (q) => q.eq('pairId', pairId).eq('personId', personId))
    .first()
}

export function findAgentSeat(ctx: QueryCtx, pairId: Id<'pairs'>, memberId: Id<'members'>) {
  return ctx.db
    .query('pairAgents')
    .withIndex('by_member_pair', (q) => q.eq('memberId', memberId).eq('pairId', pairId))
    .first()
}

export function findRunSeat(ctx: QueryCtx, pairId: Id<'pairs'>, runId: Id<'runs'>) {
  return ctx.db
    .query('pairRuns')
    .withIndex('by_pair_run', (q) => q.eq('pairId', pairId).eq('runId', runId))
    .first()
}

export function peopleIn(ctx: QueryCtx, pairId: Id<'pairs'>) {
  return ctx.db
    .query('pairPeople')
    .withIndex('by_pair_left', (q) => q.eq('pairId', pairId).eq('leftAt', undefined))
    .take(MAX_SEATS)
}

export function runsIn(ctx: QueryCtx, pairId: Id<'pairs'>) {
  return ctx.db
    .query('pairRuns')
    .withIndex('by_pair_left', (q) => q.eq('pairId', pairId).eq('leftAt', undefined))
    .take(MAX_SEATS)
}

export function agentsIn(ctx: QueryCtx, pairId: Id<'pairs'>) {
  return ctx.db
    .query('pairAgents')
    .withIndex('by_pair_left', (q) => q.eq('pairId', pairId).eq('leftAt', undefined))
    .take(MAX_SEATS)
}

/** Newest activity first. */
export function seatsOfPerson(ctx: QueryCtx, personId: Id<'people'>) {
  return ctx.db
    .query('pairPeople')
    .withIndex('by_person_left_activity', (q) => q.eq('personId', personId).eq('leftAt', undefined))
    .order('desc')
}

export function seatsOfAgent(ctx: QueryCtx, memberId: Id<'members'>) {
  return ctx.db
    .query('pairAgents')
    .withIndex('by_member_left', (q) => q.eq('memberId', memberId).eq('leftAt', undefined))
    .order('desc')
    .take(MAX_PAIRS)
}

export function seatsOfRun(ctx: QueryCtx, runId: Id<'runs'>) {
  return ctx.db
    .query('pairRuns')
    .withIndex('by_run_left', (q) => q.eq('runId', runId).eq('leftAt', undefined))
    .take(MAX_PAIRS)
}
