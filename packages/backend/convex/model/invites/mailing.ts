import { type Infer, v } from 'convex/values'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { DAY_MS, MINUTE_MS } from '../../lib/durations'
import { withoutLinks } from '../../lib/plainNames'
import { linkOrigin } from '../http/site'
import { accountableFor, getMember } from '../members/members'
import { getTeam } from '../teams/teams'
import { takeMail } from './mailLimits'
import { inviteState } from './rules'
import { type EmailState, mailKind } from './tables'

const REMINDER_AFTER_MS = 3 * DAY_MS
const RETRY_AFTER_MS = [MINUTE_MS, 10 * MINUTE_MS]
// Longer than an action may run.
const LOST_AFTER_MS = 15 * MINUTE_MS

/** One try at one mail. It names the token, so that it comes to nothing once the invite has a newer link. */
export const mailing = v.object({ inviteId: v.id('invites'), token: v.string(), kind: mailKind, tries: v.number() })

/** What settles a try of which nothing is heard. */
export const ifLost = v.optional(v.id('_scheduled_functions'))

type Mailing = Infer<typeof mailing>

export function inviteUrl(token: string): string {
  return `${linkOrigin()}/invite#${token}`
}

/** False when no mail went out: the deployment can send none, or enough were sent. */
export async function startMailing(ctx: MutationCtx, inviteId: Id<'invites'>, token: string): Promise<boolean> {
  if (!canSendMail()) return false
  const first = { inviteId, token, tries: 0 }
  if (!(await mailInvite(ctx, { ...first, kind: 'invite' }))) return false
  await ctx.scheduler.runAfter(REMINDER_AFTER_MS, internal.invites.sendMail, { ...first, kind: 'reminder' })
  return true
}

export async function mailInvite(ctx: MutationCtx, mail: Mailing): Promise<boolean> {
  const invite = await ctx.db.get(mail.inviteId)
  if (invite?.token !== mail.token) return false
  const team = await getTeam(ctx, invite.teamId)
  const isReminder = mail.kind === 'reminder'
  if ((await inviteState(ctx, invite)) !== 'valid' || (isReminder && team.inviteReminders === 'off')) {
    await setEmailState(ctx, mail, 'skipped')
    return false
  }
  if (mail.tries === 0) {
    const tooMany = await takeMail(ctx, invite)
    await setEmailState(ctx, mail, tooMany ? 'skipped' : 'sending', tooMany)
    if (tooMany) return false
  } else if (invite.emailState?.status !== 'sending') {
    // The try before went well, but was long in saying so.
    return false
  }
  const inviter = withoutLinks((await getMember(ctx, invite.invitedBy)).name)
  const invitation = `${inviter} invited you to ${withoutLinks(team.name)} on Varlo Roda`
  const error = 'the room stopped meanwhile'
  const ifLost = await ctx.scheduler.runAfter(LOST_AFTER_MS, internal.invites.settleMail, { mailing: mail, error })
  await ctx.scheduler.runAfter(0, internal.mail.send, {
    to: invite.email,
    subject: isReminder ? `Reminder: ${invitation}` : invitation,
    text: `${invitation}.\n\n${inviteUrl(invite.token)}\n\nThe link works once, until ${new Date(invite.expiresAt).toUTCString()}.\n`,
    mailing: mail,
    ifLost,
  })
  return true
}

export async function settleMailing(ctx: MutationCtx, mail: Mailing, error?: string): Promise<void> {
  if ((await ctx.db.get(mail.inviteId))?.token !== mail.token) return
  if (error === undefined) return setEmailState(ctx, mail, 'sent')
  const retryAfterMs = RETRY_AFTER_MS[mail.tries]
  if (retryAfterMs === undefined) return setEmailState(ctx, mail, 'failed', error)
  await setEmailState(ctx, mail, 'sending', error)
  await ctx.scheduler.runAfter(retryAfterMs, internal.invites.sendMail, { ...mail, tries: mail.tries + 1 })
}

export async function mailInviter(ctx: MutationCtx, invite: Doc<'invites'>, joined: Doc<'people'>): Promise<void> {
  const inviter = await accountableFor(ctx, await getMember(ctx, invite.invitedBy))
  if (!canSendMail() || !inviter.personId || inviter.removedAt !== undefined || inviter.joinedMail === 'off') return
  const to = (await ctx.db.get(inviter.personId))?.email
  if (!to) return
  const subject = `${withoutLinks(joined.name)} joined ${withoutLinks((await getTeam(ctx, invite.teamId)).name)}`
  await ctx.scheduler.runAfter(0, internal.mail.send, { to, subject, text: `${subject}, with your invite.\n` })
}

export function canSendMail(): boolean {
  return Boolean(process.env.SMTP_URL)
}

function setEmailState(ctx: MutationCtx, { inviteId, kind }: Mailing, status: EmailState['status'], error?: string) {
  return ctx.db.patch(inviteId, { emailState: { kind, status, at: Date.now(), error } })
}
