import { type BridgeFeature, isZozuMessage, PROTOCOL_VERSION, wellFormed, type ZozuMessage } from '@varlo/protocol'
import { getDocumentSize } from 'convex/values'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'

const PAGE_MESSAGES = 50
const PAGE_BYTES = 4_000_000
const MOST_DELETED_AT_ONCE = 2_000

const NEEDS_BRIDGE_FEATURE: Partial<Record<ZozuMessage['type'], BridgeFeature>> = {
  run_messages_waiting: 'run_messages',
}

type WithoutVersion<Message> = Message extends unknown ? Omit<Message, 'v'> : never

export interface InboxEntry {
  seq: number
  message: ZozuMessage
}

/** The only way into a bridge's inbox. Gives the message's number, or nothing when that bridge doesn't take it. */
export async function queueToBridge(
  ctx: MutationCtx,
  machine: Doc<'machines'>,
  unversioned: WithoutVersion<ZozuMessage>,
  about?: string,
): Promise<number | undefined> {
  const feature = NEEDS_BRIDGE_FEATURE[unversioned.type]
  if (feature && !machine.features.includes(feature)) return undefined
  if (machine.unlinkedAt !== undefined && unversioned.type !== 'unlink') return undefined
  const message = withWholeCharacters({ v: PROTOCOL_VERSION, ...unversioned })
  // A message that the bridge can't read would block its inbox for good.
  if (!isZozuMessage(message)) throw new Error(`A ${unversioned.type} message doesn't fit its shape.`)
  if (about) await dropNotice(ctx, machine._id, about)
  const seq = await nextSeq(ctx, machine._id)
  await ctx.db.insert('bridgeInbox', { machineId: machine._id, seq, message, about })
  return seq
}

export async function readInbox(ctx: QueryCtx, machineId: Id<'machines'>, afterSeq: number): Promise<InboxEntry[]> {
  const rows = ctx.db
    .query('bridgeInbox')
    .withIndex('by_machine_seq', (q) => q.eq('machineId', machineId).gt('seq', afterSeq))
  const entries: InboxEntry[] = []
  let bytes = 0
  for await (const row of rows) {
    bytes += getDocumentSize(row)
    if (bytes > PAGE_BYTES) break
    entries.push({ seq: row.seq, message: row.message })
    if (entries.length === PAGE_MESSAGES) break
  }
  return entries
}

/** Gives the messages that it deleted. */
export async function clearInbox(ctx: MutationCtx, machineId: Id<'machines'>, upToSeq = Infinity) {
  const rows = await ctx.db
    .query('bridgeInbox')
    .withIndex('by_machine_seq', (q) => q.eq('machineId', machineId).lte('seq', upToSeq))
    .take(MOST_DELETED_AT_ONCE)
  for (const row of rows) await ctx.db.delete(row._id)
  return rows.map((row) => row.message)
}

/** Takes back a message, unless the bridge has acknowledged it. */
export async function withdraw(ctx: MutationCtx, machineId: Id<'machines'>, seq: number): Promise<void> {
  const row = await ctx.db
    .query('bridgeInbox')
    .withIndex('by_machine_seq', (q) => q.eq('machineId', machineId).eq('seq', seq))
    .first()
  if (row) await ctx.db.delete(row._id)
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

async function nextSeq(ctx: MutationCtx, machineId: Id<'machines'>): Promise<number> {
  const cursor = await ctx.db
    .query('bridgeCursors')
    .withIndex('by_machine', (q) => q.eq('machineId', machineId))
    .first()
  const lastSeq = (cursor?.lastSeq ?? 0) + 1
  if (cursor) await ctx.db.patch(cursor._id, { lastSeq })
  else await ctx.db.insert('bridgeCursors', { machineId, lastSeq })
  return lastSeq
}
