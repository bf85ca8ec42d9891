import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { membersOf } from './members'

/** Only people count: an agent is an admin no longer than the person who added it. */
export async function requireAnotherAdmin(ctx: QueryCtx, leaving: Doc<'members'>): Promise<void> {
  if (!isAdminPerson(leaving)) return
  const members = await membersOf(ctx, leaving.teamId)
  if (members.some((member) => isAdminPerson(member) && member._id !== leaving._id)) return
  refuse('conflict', 'A team needs an admin. Make someone else an admin first.')
}

function isAdminPerson(member: Doc<'members'>): boolean {
  return member.kind === 'person' && member.role === 'admin'
}
