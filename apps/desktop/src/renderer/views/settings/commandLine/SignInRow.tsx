/*
 * Shows one signed-in computer and lets the person revoke it after a question inside the row.
 * `question` moves from undefined to open to closed, and decides which buttons exist and where the
 * focus goes. `signInFacts` supplies the dates as finished sentences.
 */
import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../../components/Button'
import type { CommandLineSignIn } from '../../../lib/room/records'
import { useAccountAct } from '../../../lib/session'
import { agoText } from '../../../lib/words/format'
import { StatusRow } from '../pieces/StatusRow'

export function SignInRow({ signIn, now }: { signIn: CommandLineSignIn; now: number }) {
  const { signInId, name, prefix } = signIn
  const revokeSignIn = useAccountAct(api.people.revokeSignIn, { success: `Signed out ${name}` })
  // Once it has been asked, the button that comes back takes the focus again.
  const [question, setQuestion] = useState<'open' | 'closed'>()

  // The question closes after the request has gone through. If it rejects, the second line isn't
  // reached and the question stays open.
  async function revoke() {
    await revokeSignIn({ signInId })
    setQuestion('closed')
  }

  const line = (
    <>
      <p>{signInFacts(signIn, now).join(' ')}</p>
      <p>Token starting {prefix}</p>
    </>
  )
  // The button is removed while the question is open and mounted anew afterwards, which is what
  // lets `autoFocus` work. On first display `question` is undefined, so a list of rows doesn't
  // grab the focus.
  const side = question !== 'open' && (
    <Button small variant="danger" autoFocus={question === 'closed'} onClick={() => setQuestion('open')}>
      Revoke
    </Button>
  )
  // Cancel takes the focus when the question opens, so pressing Enter straight away revokes
  // nothing.
  return (
    <StatusRow icon="machine" title={<code title={name}>{name}</code>} line={line} side={side}>
      {question === 'open' && (
        <fieldset className="settings-buttons" aria-label={`Revoke ${name}`}>
          <p className="soft grow">
            Sign out {name}'s command line? It stops working at once, and the runs its sessions joined end.
          </p>
          <Button small variant="destroy" onClick={revoke}>
            Revoke
          </Button>
          <Button small autoFocus onClick={() => setQuestion('closed')}>
            Cancel
          </Button>
        </fieldset>
      )}
    </StatusRow>
  )
}

/**
 * The year is added only when it differs from the current one in local time. Seen in December, an
 * expiry next January carries its year, while one later the same month doesn't.
 */
export function signInFacts({ createdAt, lastUsedAt, expiresAt }: CommandLineSignIn, now: number): string[] {
  const expiry = new Date(expiresAt)
  const year = expiry.getFullYear() === new Date(now).getFullYear() ? undefined : 'numeric'
  return [
    `Signed in ${agoText(createdAt, now)}.`,
    lastUsedAt === undefined ? 'Not used yet.' : `Last used ${agoText(lastUsedAt, now)}.`,
    `Expires ${expiry.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year })}.`,
  ]
}
