import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { isEmailAddress, normalizeEmail } from '../../lib/emailAddresses'
import { logActivity } from '../activity/activity'
import { askerOf } from '../agents/askers'
import type { Callers } from '../functions/realms'
import { refuse } from '../functions/refuse'
import { findMember } from '../members/members'
import type { Role } from '../members/tables'
import { newSecret } from '../secrets'
import { inviteUrl, startMailing } from './mailing'
import { INVITE_LIFE_MS } from './rules'

const MAX_EMAIL_LENGTH = 254
const MAX_ACCOUNTS_PER_ADDRESS = 20

export async function createInvite(
  ctx: MutationCtx & Callers['team'],
  { role, sendEmail, ...given }: { email: string; role: Role; sendEmail: boolean },
) {
  const email = normalizeEmail(given.email)
  if (email.length > MAX_EMAIL_LENGTH || !isEmailAddress(email)) refuse('invalid', 'Enter a valid email address.')
  const { caller: inviter } = ctx
  const { teamId } = inviter
  if (await belongsToMember(ctx, teamId, email)) refuse('conflict', `${email} is already in this team.`)
  if (await waitingInviteTo(ctx, teamId, email)) {
    refuse('conflict', `${email} is already invited. Resend that invite, or revoke it first.`)
  }
  const fields = { teamId, email, role, sendEmail, invitedBy: inviter._id, invitedAt: Date.now(), ...freshToken(ctx) }
  const inviteId = await ctx.db.insert('invites', fields)
  await logActivity(ctx, inviter, 'invite.created', inviteId)
  return handOut(ctx, inviteId, fields, sendEmail)
}

export async function renewInvite(ctx: MutationCtx & Callers['team'], invite: Doc<'invites'>, wantsMail: boolean) {
  if (invite.acceptedAt !== undefined) refuse('conflict', 'This invite was already used.')
  if (invite.revokedAt !== undefined) refuse('conflict', 'This invite was revoked.')
  const fresh = freshToken(ctx)
  await ctx.db.patch(invite._id, { ...fresh, emailState: undefined })
  return handOut(ctx, invite._id, fresh, wantsMail)
}

export async function requireInvite(ctx: QueryCtx, caller: Doc<'members'>, inviteId: Id<'invites'>) {
  const invite = await ctx.db.get(inviteId)
  return invite?.teamId === caller.teamId ? invite : refuse('not_found', "There's no such invite.")
}

async function belongsToMember(ctx: QueryCtx, teamId: Id<'teams'>, email: string): Promise<boolean> {
  const people = await ctx.db
    .query('people')
    .withIndex('by_email', (q) => q.eq('email', email))
    .take(MAX_ACCOUNTS_PER_ADDRESS)
  const members = await Promise.all(people.map((person) => findMember(ctx, teamId, person._id)))
  return members.some(Boolean)
}

function waitingInviteTo(ctx: QueryCtx, teamId: Id<'teams'>, email: string) {
  return ctx.db
    .query('invites')
    .withIndex('by_team_email', (q) =>
      q.eq('teamId', teamId).eq('email', email).eq('acceptedAt', undefined).eq('revokedAt', undefined),
    )
    .first()
}

function freshToken(by: Callers['team']) {
  return { token: newSecret(), expiresAt: Date.now() + INVITE_LIFE_MS, issuedBy: askerOf(by) }
}

async function handOut(
  ctx: MutationCtx,
  inviteId: Id<'invites'>,
  { token, expiresAt }: { token: string; expiresAt: number },
  wantsMail: boolean,
) {
  const emailed = wantsMail && (await startMailing(ctx, inviteId, token))
  return { inviteId, url: inviteUrl(token), token, expiresAt, emailed }
}
