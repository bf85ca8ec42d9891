/*
 * Lists the team's open invites and gives admins the buttons to copy, resend, regenerate or revoke
 * each one. The rows hold no dialog state: they report a freshly made token or a chosen invite
 * upward through callbacks, and the list opens the matching dialog beside the section. One clock
 * reading per row feeds both the expiry text and the rule for copying, so the two agree about
 * whether an invite has expired.
 */
import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../components/Button'
import { Tag } from '../../components/Chip'
import { CopyButton } from '../../components/Copy'
import { useNow } from '../../lib/react/useNow'
import type { TeamInvite } from '../../lib/room/records'
import { useAct, useActOnce, useSession, useToast, useZozuQuery } from '../../lib/session'
import { formatDay, MINUTE } from '../../lib/words/format'
import { type MadeInvite, NewTokenDialog } from './InviteResult'
import { emailLine, expiryLine, hasExpired } from './inviteLines'
import { MetaLine } from './MetaLine'
import { RevokeDialog } from './RevokeDialog'
import { ROLE_LABELS } from './roles'
import { useCanSendMail } from './useCanSendMail'

interface WaitingInviteProps {
  invite: TeamInvite
  onRegenerated: (made: MadeInvite) => void
  onRevoke: (invite: TeamInvite) => void
}

export function WaitingInvites() {
  // While the query loads this falls back to an empty list, so loading and having no invites look
  // alike: the section with its heading is left out.
  const invites = useZozuQuery(api.invites.list, {}) ?? []
  // Kept here rather than in the row, because regenerating or revoking can take the row off the
  // list while its dialog must stay open.
  const [renewed, setRenewed] = useState<MadeInvite>()
  const [revoking, setRevoking] = useState<TeamInvite>()
  return (
    <>
      {invites.length > 0 && (
        <section className="setting">
          <h2 className="label" id="waiting-invites">
            Waiting invites
          </h2>
          <ul aria-labelledby="waiting-invites">
            {invites.map((invite) => (
              <WaitingInvite key={invite.inviteId} invite={invite} onRegenerated={setRenewed} onRevoke={setRevoking} />
            ))}
          </ul>
        </section>
      )}
      {renewed && <NewTokenDialog made={renewed} onClose={() => setRenewed(undefined)} />}
      {revoking && <RevokeDialog invite={revoking} onClose={() => setRevoking(undefined)} />}
    </>
  )
}

function WaitingInvite(props: WaitingInviteProps) {
  const { invite } = props
  const { isAdmin } = useSession()
  const now = useNow(MINUTE)
  return (
    <li className="waiting-invite">
      <p className="members-name">
        <span className="cut">{invite.email}</span>
        <Tag boxed>{ROLE_LABELS[invite.role]}</Tag>
      </p>
      <p className="waiting-invite-meta">
        <span>
          Invited by {invite.invitedBy?.name ?? 'someone who left'}, {formatDay(invite.invitedAt)}
        </span>
        <MetaLine line={expiryLine(invite, now)} />
        <MetaLine line={emailLine(invite)} />
      </p>
      {isAdmin && <InviteActions {...props} now={now} />}
    </li>
  )
}

function InviteActions({ invite, now, onRegenerated, onRevoke }: WaitingInviteProps & { now: number }) {
  const { inviteId, email } = invite
  const { show } = useToast()
  const askLink = useAct(api.invites.link)
  // The pending flags cross over: each of resend and regenerate disables the other, and either one
  // disables Revoke, so two actions from this row don't compete over the same token.
  const [resend, isResending] = useActOnce(api.invites.resend)
  const [regenerate, isRegenerating] = useActOnce(api.invites.regenerate)
  const canSendMail = useCanSendMail()
  const copyBlock = whyNotCopy(invite, now)

  // Given to the copy button as a function, so the link is requested when it is needed. Throwing
  // on a missing link makes the copy fail instead of handing over undefined as text.
  async function fetchLink() {
    const url = (await askLink({ inviteId }))?.url
    if (!url) throw new Error('The invite has no link.')
    return url
  }

  // Has three outcomes. With the mail sent, a toast is enough; with a new token but no mail, the
  // token goes to the dialog so that it can be passed on by hand; with no result, nothing more
  // happens here.
  async function sendAgain() {
    const made = await resend({ inviteId })
    if (made?.emailed) show(`Sent a new link to ${email}. The previous one is invalid.`, true)
    else if (made) onRegenerated({ ...made, email, emailWanted: true })
  }

  async function renew() {
    const made = await regenerate({ inviteId })
    if (made) onRegenerated({ ...made, email, emailWanted: invite.sendEmail })
  }

  return (
    <fieldset className="invite-buttons" aria-label={`Actions for the invite to ${email}`}>
      <CopyButton label="Copy link" text={fetchLink} disabled={Boolean(copyBlock)} title={copyBlock} />
      {canSendMail && (
        <Button small icon="send" disabled={isRegenerating} onClick={sendAgain}>
          Resend email
        </Button>
      )}
      <Button small disabled={isResending} onClick={renew}>
        Regenerate token
      </Button>
      <Button small variant="danger" disabled={isResending || isRegenerating} onClick={() => onRevoke(invite)}>
        Revoke
      </Button>
    </fieldset>
  )
}

/**
 * The returned text both disables the copy button and explains why as its title; undefined means
 * copying is allowed. A link that can't be copied is checked first, so an invite that is also
 * expired gets that message.
 */
function whyNotCopy(invite: TeamInvite, now: number): string | undefined {
  if (!invite.canCopyLink) return "Link can't be copied again. Regenerate the token for a new one."
  return hasExpired(invite, now) ? 'Invite expired. Resend or regenerate for a new link.' : undefined
}
