import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { accountableFor, getMember } from '../members/members'
import { agentsIn, peopleIn, runsIn, type Seat, seatsOfAgent, seatsOfRun } from './seats'

/** Its people keep their seats, to read it and to leave it. */
export async function endPair(ctx: MutationCtx, pair: Doc<'pairs'>, endReason: Doc<'pairs'>['endReason']) {
  if (pair.endedAt !== undefined) return
  await ctx.db.patch(pair._id, { endedAt: Date.now(), endReason })
  await vacate(ctx, [...(await runsIn(ctx, pair._id)), ...(await agentsIn(ctx, pair._id))])
}

/** A person takes their runs and agents with them. */
export async function leavePair(ctx: MutationCtx, pair: Doc<'pairs'>, seat: Doc<'pairPeople'>): Promise<void> {
  const theirs: Seat[] = (await runsIn(ctx, pair._id)).filter(({ personId }) => personId === seat.personId)
  for (const agent of await agentsIn(ctx, pair._id)) {
    const adder = await accountableFor(ctx, await getMember(ctx, agent.memberId))
    if (adder.personId === seat.personId) theirs.push(agent)
  }
  await vacate(ctx, [seat, ...theirs])
  if ((await peopleIn(ctx, pair._id)).length < 2) await endPair(ctx, pair, 'too_few_people')
}

export async function runLeavesPairs(ctx: MutationCtx, runId: Id<'runs'>): Promise<void> {
  await vacate(ctx, await seatsOfRun(ctx, runId))
}

export async function agentLeavesPairs(ctx: MutationCtx, memberId: Id<'members'>): Promise<void> {
  await vacate(ctx, await seatsOfAgent(ctx, memberId))
}

async function vacate(ctx: MutationCtx, seats: Seat[]): Promise<void> {
  for (const seat of seats) await ctx.db.patch(seat._id, { leftAt: Date.now() })
}
