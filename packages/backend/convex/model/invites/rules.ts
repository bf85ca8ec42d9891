import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { mayStillAsk } from '../agents/askers'
import { getMember, isAdmin } from '../members/members'

export const INVITE_LIFE_MS = 7 * DAY_MS

export type InviteState = 'valid' | 'expired' | 'used' | 'revoked'

export async function inviteState(ctx: QueryCtx, invite: Doc<'invites'>): Promise<InviteState> {
  if (invite.acceptedAt !== undefined) return 'used'
  if (invite.revokedAt !== undefined) return 'revoked'
  return (await expiryOf(ctx, invite)) <= Date.now() ? 'expired' : 'valid'
}

/**
 * A link counts only as long as whoever made it could still make it. By an invite to another address of theirs, someone
 * who was removed could come back, and one who is no admin any more become one again.
 */
export async function expiryOf(ctx: QueryCtx, invite: Doc<'invites'>): Promise<number> {
  const { expiresAt, issuedBy = { memberId: invite.invitedBy } } = invite
  const issuer = await getMember(ctx, issuedBy.memberId)
  if ((await isAdmin(ctx, issuer)) && (await mayStillAsk(ctx, issuedBy, 'people.invite'))) return expiresAt
  return Math.min(issuer.removedAt ?? expiresAt - INVITE_LIFE_MS, expiresAt)
}

export function accountMatch(invite: Doc<'invites'>, person: Doc<'people'>): 'match' | 'other' | 'unverified' {
  if (!person.email || !person.emailVerified) return 'unverified'
  return person.email === invite.email ? 'match' : 'other'
}
