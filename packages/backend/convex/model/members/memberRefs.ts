import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { remembered } from '../rows'
import { getMember } from './members'

export interface MemberName {
  memberId: Id<'members'>
  name: string
}

/** A member with all that their face needs. */
export interface MemberRef extends MemberName {
  kind: 'person' | 'agent'
  avatarUrl?: string
  character?: Doc<'members'>['character']
  addedBy?: MemberName
}

export function named(member: Doc<'members'>): MemberName {
  return { memberId: member._id, name: member.name }
}

export async function memberRef(ctx: QueryCtx, memberId: Id<'members'>): Promise<MemberRef> {
  const member = await getMember(ctx, memberId)
  const { kind, avatarUrl, character, addedBy } = member
  return { ...named(member), kind, avatarUrl, character, addedBy: addedBy && named(await getMember(ctx, addedBy)) }
}

export type ReadMember = (memberId: Id<'members'>) => Promise<MemberRef>

export function memberReader(ctx: QueryCtx): ReadMember {
  return remembered((memberId) => memberRef(ctx, memberId))
}

/** The id of `accountableFor(member)`, without a read. */
export function accountableId(member: Doc<'members'>): Id<'members'> {
  return member.addedBy ?? member._id
}
