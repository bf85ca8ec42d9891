import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { getMember } from './members'

export type ReadMember = (memberId: Id<'members'>) => Promise<Doc<'members'>>

export type NamedMember = { memberId: Id<'members'>; name: string; kind: 'person' | 'agent' }

/** For one answer that names the same few members many times: each is read once. */
export function memberReader(ctx: QueryCtx): ReadMember {
  const members = new Map<Id<'members'>, Promise<Doc<'members'>>>()
  return (memberId) => {
    const member = members.get(memberId) ?? getMember(ctx, memberId)
    members.set(memberId, member)
    return member
  }
}

export function namedMember({ _id: memberId, name, kind }: Doc<'members'>): NamedMember {
  return { memberId, name, kind }
}
