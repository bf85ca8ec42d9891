import {
  isZozuMessage,
  neededBridgeFeature,
  PROTOCOL_VERSION,
  startsSomething,
  wellFormed,
  type ZozuMessage,
} from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { nextNumber } from '../numbers'
import { takeFitting } from '../rows'

const PAGE_MESSAGES = 50
const PAGE_BYTES = 4_000_000
const MOST_DELETED_AT_ONCE = 2_000

type WithoutVersion<Message> = Message extends unknown ? Omit<Message, 'v'> : never

export type UnversionedMessage = WithoutVersion<ZozuMessage>

export interface InboxEntry {
  seq: number
  message: ZozuMessage
  /** When it was written. */
  at: number
}

/** The only way into a bridge's inbox. Gives the message's number, or nothing when that bridge doesn't take it. */
export async function queueToBridge(
  ctx: MutationCtx,
  machine: Doc<'machines'>,
  unversioned: UnversionedMessage,
  about?: string,
): Promise<number | undefined> {
  const feature = neededBridgeFeature(unversioned.type)
  if (feature && !machine.features.includes(feature)) return undefined
  if (machine.unlinkedAt !== undefined && unversioned.type !== 'unlink') return undefined
  const message = withWholeCharacters({ v: PROTOCOL_VERSION, ...unversioned })
  // A message that the bridge can't read would block its inbox for good.
  if (!isZozuMessage(message)) throw new Error(`A ${unversioned.type} message doesn't fit its shape.`)
  if (about) await dropNotice(ctx, machine._id, about)
  const seq = await moveCursor(ctx, machine._id, nextNumber)
  await ctx.db.insert('bridgeInbox', { machineId: machine._id, seq, message, about })
  return seq
}

export async function readInbox(ctx: QueryCtx, machineId: Id<'machines'>, afterSeq: number): Promise<InboxEntry[]> {
  const rows = ctx.db
    .query('bridgeInbox')
    .withIndex('by_machine_seq', (q) => q.eq('machineId', machineId).gt('seq', afterSeq))
  const page = await takeFitting(rows, PAGE_MESSAGES, PAGE_BYTES)
  return page.map(({ seq, message, _creationTime: at }) => ({ seq, message, at }))
}

/** Gives the messages that it deleted. What is too much for one call goes with the next acknowledgement. */
export async function clearInbox(ctx: MutationCtx, machineId: Id<'machines'>, upToSeq = Infinity) {
  const due = ctx.db
    .query('bridgeInbox')
    .withIndex('by_machine_seq', (q) => q.eq('machineId', machineId).lte('seq', upToSeq))
  const rows = await takeFitting(due, MOST_DELETED_AT_ONCE, PAGE_BYTES)
  for (const row of rows) await ctx.db.delete(row._id)
  return rows.map((row) => row.message)
}

/** A room whose clock was set back since could still be behind its bridge. */
export async function numberAfter(ctx: MutationCtx, machineId: Id<'machines'>, afterSeq: number): Promise<void> {
  await moveCursor(ctx, machineId, (lastSeq) => Math.max(lastSeq, afterSeq))
}

/** Takes back a message, unless the bridge has acknowledged it. */
export async function withdraw(ctx: MutationCtx, machineId: Id<'machines'>, seq: number): Promise<void> {
  const row = await findQueued(ctx, machineId, seq)
  if (row) await ctx.db.delete(row._id)
}

/** Null once the bridge has acknowledged it. */
export function findQueued(ctx: QueryCtx, machineId: Id<'machines'>, seq: number) {
  return ctx.db
    .query('bridgeInbox')
    .withIndex('by_machine_seq', (q) => q.eq('machineId', machineId).eq('seq', seq))
    .first()
}

/** Else a bridge that is back later would begin what the room has long given up. */
export async function withdrawStarts(ctx: MutationCtx, machineId: Id<'machines'>): Promise<void> {
  for (const { _id } of await waitingStarts(ctx, machineId)) await ctx.db.delete(_id)
}

/** Whether a start that was asked for since then still waits for the bridge to take it. */
export async function isStartWaiting(ctx: QueryCtx, machineId: Id<'machines'>, since = 0): Promise<boolean> {
  return (await waitingStarts(ctx, machineId)).some((start) => start._creationTime > since)
}

async function waitingStarts(ctx: QueryCtx, machineId: Id<'machines'>): Promise<Doc<'bridgeInbox'>[]> {
  const waiting = ctx.db.query('bridgeInbox').withIndex('by_machine_seq', (q) => q.eq('machineId', machineId))
  const rows = await takeFitting(waiting, MOST_DELETED_AT_ONCE, PAGE_BYTES)
  return rows.filter(({ message }) => startsSomething(message.type))
}

/** Names, titles and keys come from people, and may end in half a character. */
function withWholeCharacters(message: object): unknown {
  return JSON.parse(JSON.stringify(message, (_name, value) => (typeof value === 'string' ? wellFormed(value) : value)))
}

// The earlier notice makes way for the new one. Were the new one dropped instead, a bridge that has acted on the
// earlier one but not yet acknowledged it would never hear of what happened since.
async function dropNotice(ctx: MutationCtx, machineId: Id<'machines'>, about: string): Promise<void> {
  const earlier = await ctx.db
    .query('bridgeInbox')
    .withIndex('by_machine_about', (q) => q.eq('machineId', machineId).eq('about', about))
    .first()
  if (earlier) await ctx.db.delete(earlier._id)
}

async function moveCursor(
  ctx: MutationCtx,
  machineId: Id<'machines'>,
  move: (lastSeq: number) => number,
): Promise<number> {
  const cursor = await ctx.db
    .query('bridgeCursors')
    .withIndex('by_machine', (q) => q.eq('machineId', machineId))
    .first()
  const lastSeq = move(cursor?.lastSeq ?? 0)
  if (cursor) await ctx.db.patch(cursor._id, { lastSeq })
  else await ctx.db.insert('bridgeCursors', { machineId, lastSeq })
  return lastSeq
}
