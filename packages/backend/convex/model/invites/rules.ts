import type { Doc } from '../../_generated/dataModel'

export type InviteState = 'valid' | 'expired' | 'used' | 'revoked'

export function inviteState(invite: Doc<'invites'>, now: number): InviteState {
  if (invite.acceptedAt !== undefined) return 'used'
  if (invite.revokedAt !== undefined) return 'revoked'
  return invite.expiresAt <= now ? 'expired' : 'valid'
}

export function accountMatch(invite: Doc<'invites'>, person: Doc<'people'>): 'match' | 'other' | 'unverified' {
  if (!person.email || !person.emailVerified) return 'unverified'
  return person.email === invite.email ? 'match' : 'other'
}
