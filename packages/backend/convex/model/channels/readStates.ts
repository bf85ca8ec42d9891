import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MAX_MEMBERS } from '../members/members'
import { teamChannels } from './access'
import { getHead } from './heads'
import type { NotifyLevel } from './tables'

const MAX_OWN_COUNTED = 5_000

type ReadStateChange = Partial<Pick<Doc<'readStates'>, 'readSeq' | 'notify' | 'closed' | 'warned'>>

export function findReadState(ctx: QueryCtx, memberId: Id<'members'>, channelId: Id<'channels'>) {
  return ctx.db
    .query('readStates')
    .withIndex('by_member_channel', (q) => q.eq('memberId', memberId).eq('channelId', channelId))
    .first()
}

export async function readPointOf(ctx: QueryCtx, memberId: Id<'members'>, channelId: Id<'channels'>): Promise<number> {
  return (await findReadState(ctx, memberId, channelId))?.readSeq ?? 0
}

export async function changeReadState(
  ctx: MutationCtx,
  memberId: Id<'members'>,
  channelId: Id<'channels'>,
  change: ReadStateChange,
): Promise<void> {
  const state = await findReadState(ctx, memberId, channelId)
  const { readSeq } = change
  const fields =
    readSeq === undefined ? change : { ...change, ownPast: await countOwn(ctx, memberId, channelId, readSeq) }
  if (state) await ctx.db.patch(state._id, fields)
  else await ctx.db.insert('readStates', { memberId, channelId, readSeq: 0, ...fields })
}

type OwnMessage = Pick<Doc<'messageMarks'>, 'authorId' | 'channelId' | 'seq'>

/** A message that its member wrote in person came or went. */
export async function ownChanged(
  ctx: MutationCtx,
  { authorId, channelId, seq }: OwnMessage,
  by: 1 | -1,
): Promise<void> {
  const state = await findReadState(ctx, authorId, channelId)
  const { readSeq = 0, ownPast } = state ?? {}
  if (seq <= readSeq) return
  if (state && ownPast !== undefined) await ctx.db.patch(state._id, { ownPast: ownPast + by })
  else await changeReadState(ctx, authorId, channelId, { readSeq })
}

export function ownPastPoint(
  ctx: QueryCtx,
  authorId: Id<'members'>,
  channelId: Id<'channels'>,
  readSeq: number,
  atMost: number,
) {
  return ctx.db
    .query('messageMarks')
    .withIndex('by_channel_author', (q) =>
      q.eq('channelId', channelId).eq('authorId', authorId).eq('byRun', false).gt('seq', readSeq),
    )
    .take(atMost)
}

async function countOwn(ctx: QueryCtx, memberId: Id<'members'>, channelId: Id<'channels'>, readSeq: number) {
  const { length } = await ownPastPoint(ctx, memberId, channelId, readSeq, MAX_OWN_COUNTED)
  return length < MAX_OWN_COUNTED ? length : undefined
}

/** Marks may arrive out of order, so the read point never falls by one. */
export async function raiseReadPoint(
  ctx: MutationCtx,
  memberId: Id<'members'>,
  channelId: Id<'channels'>,
  readSeq: number,
): Promise<void> {
  if (readSeq > (await readPointOf(ctx, memberId, channelId)))
    await changeReadState(ctx, memberId, channelId, { readSeq })
}

export async function readToEnd(ctx: MutationCtx, memberId: Id<'members'>, channelId: Id<'channels'>): Promise<void> {
  await raiseReadPoint(ctx, memberId, channelId, (await getHead(ctx, channelId)).lastSeq)
}

/** A newcomer can read what was said before they came, but it isn't unread. */
export async function startReading(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const channel of await teamChannels(ctx, member.teamId)) await readToEnd(ctx, member._id, channel._id)
}

export function defaultLevel(channel: Doc<'channels'>): NotifyLevel {
  return channel.kind === 'direct' ? 'all' : 'mentions'
}

export async function whoChoseLevel(
  ctx: QueryCtx,
  channelId: Id<'channels'>,
  level: NotifyLevel,
): Promise<Id<'members'>[]> {
  const states = await ctx.db
    .query('readStates')
    .withIndex('by_channel_notify', (q) => q.eq('channelId', channelId).eq('notify', level))
    .take(MAX_MEMBERS)
  return states.map((state) => state.memberId)
}

export async function reopenForEveryone(ctx: MutationCtx, channelId: Id<'channels'>): Promise<void> {
  const closed = await ctx.db
    .query('readStates')
    .withIndex('by_channel_closed', (q) => q.eq('channelId', channelId).eq('closed', true))
    .take(MAX_MEMBERS)
  for (const state of closed) await ctx.db.patch(state._id, { closed: undefined })
}
