/*
 * Shows a created invite's link and token for copying, and says what became of its email.
 * InviteResultDialog does the drawing; NewTokenDialog wraps it for an invite whose token was
 * replaced. The sentence at the top is fixed by what the mutation returned, while the email status
 * line follows the invite in the live list.
 */
import { api } from '@varlo/backend/api'
import type { FunctionReturnType } from 'convex/server'
import { Button } from '../../components/Button'
import { CopyButton } from '../../components/Copy'
import { Dialog } from '../../components/Dialog'
import { useToday } from '../../lib/react/useToday'
import { isRoomHere } from '../../lib/room/room'
import { useSession, useSoftZozuQuery } from '../../lib/session'
import { formatDay } from '../../lib/words/format'
import { emailStatusLine } from './inviteLines'
import { MetaLine } from './MetaLine'

/**
 * What the create mutation returns, plus the address and whether an email was asked for. emailed
 * and emailWanted differ when an email was wanted but didn't start.
 */
export type MadeInvite = FunctionReturnType<typeof api.invites.create> & { email: string; emailWanted: boolean }

interface InviteResultProps {
  title: string
  made: MadeInvite
  /** The invite had another token before. */
  replaced?: boolean
  onClose: () => void
}

export function NewTokenDialog({ made, onClose }: Pick<InviteResultProps, 'made' | 'onClose'>) {
  const { email, emailWanted, emailed } = made
  // Wanting an email and not getting one is put in the title, because the person must then pass on
  // the link. With emailWanted false the plain title is used, as nothing went wrong.
  const title = emailWanted && !emailed ? `The new link for ${email} wasn't emailed` : `New token for ${email}`
  return <InviteResultDialog title={title} made={made} replaced onClose={onClose} />
}

/** An invite's link and token, to pass on. */
export function InviteResultDialog({ title, made, replaced, onClose }: InviteResultProps) {
  const { team } = useSession()
  useToday()
  const done = (
    <Button variant="primary" onClick={onClose}>
      Done
    </Button>
  )
  return (
    <Dialog title={title} footer={done} onClose={onClose}>
      <p>
        {whatHappens(made, team.name)} {replaced && 'The previous token is invalid. '}Single-use, expires{' '}
        {formatDay(made.expiresAt)}.
      </p>
      {(made.emailed || made.emailWanted) && <EmailStatus made={made} />}
      <code className="invite-link">{made.url}</code>
      <div className="invite-buttons">
        <CopyButton primary label="Copy link" text={made.url} />
        <CopyButton label="Copy token" text={made.token} />
      </div>
      {isRoomHere && <p>The link works in this account of this computer only, as this room does.</p>}
      <p className="help">If the link doesn't open the app, they can paste the token (after #) when joining.</p>
    </Dialog>
  )
}

/**
 * Three outcomes: emailed gives 'Emailing', wanted but not emailed gives 'Email failed', and not
 * wanted asks the person to send the link. emailed is tested first, so it decides whatever
 * emailWanted says.
 */
function whatHappens({ email, emailed, emailWanted }: MadeInvite, teamName: string): string {
  if (emailed) return `Emailing ${email} an invite to ${teamName}.`
  return emailWanted
    ? `Email failed. Send ${email} this link directly.`
    : `Send ${email} this link to join ${teamName}.`
}

/**
 * Mounted only if an email was sent or wanted, so a link made without email runs no query for its
 * status.
 */
function EmailStatus({ made }: { made: MadeInvite }) {
  // Matched by inviteId in the list of invites. While the list has no answer, or doesn't hold the
  // invite, this is undefined, and the status line has just made.emailed to go by.
  const invite = useSoftZozuQuery(api.invites.list, {})?.find(({ inviteId }) => inviteId === made.inviteId)
  const line = emailStatusLine(invite?.emailState, made.emailed)
  // Without a line nothing is drawn. The status role lets screen readers announce a later change.
  return line && <MetaLine role="status" line={line} />
}
