import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { isAdmin, MAX_MEMBERS, requireMember } from '../members/members'
import { findSeat, requireChannel } from './access'
import { readToEnd } from './readStates'

export async function requirePrivateChannel(ctx: QueryCtx, member: Doc<'members'>, channelId: Id<'channels'>) {
  const channel = await requireChannel(ctx, member, channelId)
  return channel.kind === 'private' ? channel : refuse('invalid', 'Only a private channel has members of its own.')
}

export async function requireMembers(ctx: QueryCtx, caller: Doc<'members'>, memberIds: Id<'members'>[]) {
  if (memberIds.length > MAX_MEMBERS) refuse('invalid', `Name at most ${MAX_MEMBERS} members.`)
  for (const memberId of memberIds) await requireMember(ctx, caller, memberId)
}

export async function mayRemoveMembers(ctx: QueryCtx, member: Doc<'members'>, channel: Doc<'channels'>) {
  return channel.createdBy === member._id || isAdmin(ctx, member)
}

export async function seatMember(ctx: MutationCtx, memberId: Id<'members'>, channelId: Id<'channels'>): Promise<void> {
  if (await findSeat(ctx, channelId, memberId)) return
  await ctx.db.insert('channelMembers', { channelId, memberId })
  await readToEnd(ctx, memberId, channelId)
}
