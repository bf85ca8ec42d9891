import type { IconName } from '../../components/Icon'
import type { TeamInvite } from '../../lib/room/records'
import { formatDay } from '../../lib/words/format'

/** A short line of facts about an invite. */
export interface MetaLineWords {
  text: string
  icon: IconName
  failed?: boolean
}

export function hasExpired({ expiresAt }: Pick<TeamInvite, 'expiresAt'>, now: number): boolean {
  return expiresAt <= now
}

export function expiryLine(invite: Pick<TeamInvite, 'expiresAt'>, now: number): MetaLineWords {
  const failed = hasExpired(invite, now)
  return { text: `${failed ? 'Expired' : 'Expires'} ${formatDay(invite.expiresAt)}`, icon: 'clock', failed }
}

/** How the latest mail of a waiting invite fared. */
export function emailLine({ emailState, sendEmail }: Pick<TeamInvite, 'emailState' | 'sendEmail'>): MetaLineWords {
  if (!emailState) {
    return sendEmail
      ? { text: 'No email sent', icon: 'send' }
      : { text: 'Not emailed: send the link yourself', icon: 'link' }
  }
  const { kind, status, at, error } = emailState
  const what = kind === 'reminder' ? 'Reminder' : 'Email'
  if (status === 'sent') return { text: `${what} sent ${formatDay(at)}`, icon: 'tick' }
  if (status === 'failed') return { text: `${what} failed: ${error ?? 'unknown error'}`, icon: 'alert', failed: true }
  if (status === 'skipped') return { text: `${what} not sent: ${error ?? 'it no longer applied'}`, icon: 'link' }
  return sendingLine(what.toLowerCase(), error)
}

/** How the mail of an invite that was just made is faring; nothing when none was sent. */
export function emailStatusLine(state: TeamInvite['emailState'], emailed: boolean): MetaLineWords | undefined {
  if (!state && !emailed) return undefined
  switch (state?.status) {
    case 'sent':
      return { text: 'Email sent', icon: 'tick' }
    case 'skipped':
      return { text: `The email wasn't sent: ${state.error ?? 'it no longer applies'}`, icon: 'link' }
    case 'failed': {
      const text = `The email didn't go out: ${state.error ?? 'unknown error'}. Copy the link and send it yourself.`
      return { text, icon: 'alert', failed: true }
    }
    default:
      return sendingLine('email', state?.error)
  }
}

function sendingLine(what: string, error: string | undefined): MetaLineWords {
  return { text: error ? `Sending the ${what} again after an error: ${error}` : `Sending the ${what}`, icon: 'send' }
}
