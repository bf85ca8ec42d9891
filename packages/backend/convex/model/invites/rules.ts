import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { getMember } from '../members/members'

export const INVITE_LIFE_MS = 7 * DAY_MS

export type InviteState = 'valid' | 'expired' | 'used' | 'revoked'

export async function inviteState(ctx: QueryCtx, invite: Doc<'invites'>): Promise<InviteState> {
  if (invite.acceptedAt !== undefined) return 'used'
  if (invite.revokedAt !== undefined) return 'revoked'
  return (await expiryOf(ctx, invite)) <= Date.now() ? 'expired' : 'valid'
}

/**
 * Whoever is removed could come back by an invite to another address of theirs. So the links of their invites end
 * with them, until an admin makes new ones.
 */
export async function expiryOf(ctx: QueryCtx, { invitedBy, expiresAt }: Doc<'invites'>): Promise<number> {
  const { removedAt } = await getMember(ctx, invitedBy)
  const isRenewed = removedAt !== undefined && removedAt < expiresAt - INVITE_LIFE_MS
  return removedAt === undefined || isRenewed ? expiresAt : Math.min(removedAt, expiresAt)
}

export function accountMatch(invite: Doc<'invites'>, person: Doc<'people'>): 'match' | 'other' | 'unverified' {
  if (!person.email || !person.emailVerified) return 'unverified'
  return person.email === invite.email ? 'match' : 'other'
}
