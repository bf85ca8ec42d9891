import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { HOUR_MS } from '../../lib/durations'
import { findSeat, getChannel, seatsIn } from './access'
import { getHead } from './heads'
import { changeReadState, findReadState } from './readStates'

const MAX_LISTED = 300
// So a full list fills again only after as many new ones.
const MAKE_WAY_AT_ONCE = 50
// Used last, so they stay whatever they are.
const ALWAYS_LISTED = 100

type Seat = Doc<'channelMembers'>

/** Those that a member has listed, with those used last first. */
export async function directMessagesOf(ctx: QueryCtx, memberId: Id<'members'>): Promise<Doc<'channels'>[]> {
  const seats = await listedSeats(ctx, memberId).order('desc').take(MAX_LISTED)
  return Promise.all(seats.map((seat) => getChannel(ctx, seat.channelId)))
}

export async function hasMadeWay(ctx: QueryCtx, memberId: Id<'members'>, channel: Doc<'channels'>): Promise<boolean> {
  return channel.kind === 'direct' && (await findSeat(ctx, channel._id, memberId))?.madeWay === true
}

/** Keeps it among the direct messages that its members have listed. */
export async function noteDirectUse(ctx: MutationCtx, channelId: Id<'channels'>): Promise<void> {
  for (const seat of await seatsIn(ctx, channelId)) {
    if (seat.madeWay) await listAgain(ctx, seat)
    else if (Date.now() - (seat.usedAt ?? 0) >= HOUR_MS) await ctx.db.patch(seat._id, { usedAt: Date.now() })
  }
}

/** For one that its member had closed, or that had made way. */
export async function reopenFor(ctx: MutationCtx, memberId: Id<'members'>, channelId: Id<'channels'>): Promise<void> {
  await changeReadState(ctx, memberId, channelId, { closed: undefined })
  const seat = await findSeat(ctx, channelId, memberId)
  if (seat?.madeWay) await listAgain(ctx, seat)
}

async function listAgain(ctx: MutationCtx, { _id, memberId }: Seat): Promise<void> {
  await ctx.db.patch(_id, { usedAt: Date.now(), madeWay: undefined })
  await makeWayIfFull(ctx, memberId)
}

/** For whoever has one more in their list. What leaves it is chosen by a job of its own, since that reads far more. */
export async function makeWayIfFull(ctx: MutationCtx, memberId: Id<'members'>): Promise<void> {
  const { length } = await listedSeats(ctx, memberId).take(MAX_LISTED)
  if (length === MAX_LISTED) await ctx.scheduler.runAfter(0, internal.channels.makeWay, { memberId })
}

/** Each run that a member writes to adds one, for good. What is missed least leaves a full list; it can still be opened. */
export async function makeWay(ctx: MutationCtx, memberId: Id<'members'>): Promise<void> {
  const seats = await listedSeats(ctx, memberId).order('asc').take(MAX_LISTED)
  if (seats.length < MAX_LISTED) return
  const older = await Promise.all(
    seats.slice(0, -ALWAYS_LISTED).map(async (seat) => ({ seat, missed: await howMissed(ctx, seat) })),
  )
  older.sort((one, other) => one.missed - other.missed)
  for (const { seat } of older.slice(0, MAKE_WAY_AT_ONCE)) await ctx.db.patch(seat._id, { madeWay: true })
  // A list from before any made way may be far longer. Each time it has fewer.
  await makeWayIfFull(ctx, memberId)
}

/** What is unread more than what was read, and of either people more than runs. */
async function howMissed(ctx: QueryCtx, { memberId, channelId }: Seat): Promise<number> {
  const { runs } = await getChannel(ctx, channelId)
  const { lastSeq } = await getHead(ctx, channelId)
  const { readSeq = 0, closed } = (await findReadState(ctx, memberId, channelId)) ?? {}
  return (lastSeq > readSeq && !closed ? 2 : 0) + (runs ? 0 : 1)
}

function listedSeats(ctx: QueryCtx, memberId: Id<'members'>) {
  return ctx.db
    .query('channelMembers')
    .withIndex('by_member_madeWay_usedAt', (q) => q.eq('memberId', memberId).eq('madeWay', undefined).gte('usedAt', 0))
}
