/*
 * Creates an invite and then shows its link. InviteDialog starts with the form and, once the form
 * reports a created invite, replaces it with the result dialog under the same title. The form
 * checks the address, sends one request at a time and stays open with its input when the request
 * fails. Whether an email goes out depends both on the room being able to send mail and on the
 * checkbox.
 */
import { api } from '@varlo/backend/api'
import { isEmailAddress } from '@varlo/backend/lib/emailAddresses'
import { useState } from 'react'
import { Button } from '../../components/Button'
import { Checkbox } from '../../components/Checkbox'
import { Choice } from '../../components/Choice'
import { Dialog } from '../../components/Dialog'
import { Field, Fields } from '../../components/Field'
import { Input } from '../../components/Input'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import type { Member } from '../../lib/room/records'
import { errorMessage, useZozuMutation } from '../../lib/session'
import { InviteResultDialog, type MadeInvite } from './InviteResult'
import { failureLine, MetaLine } from './MetaLine'
import { ROLES } from './roles'
import { useCanSendMail } from './useCanSendMail'

const TITLE = 'Invite someone'
const INVALID_ADDRESS = 'Enter a valid email address.'

export function InviteDialog({ onClose }: { onClose: () => void }) {
  // Doubles as the step marker: undefined means the form, a value means the result. Nothing sets
  // it back, so another invite needs the dialog to be opened anew.
  const [made, setMade] = useState<MadeInvite>()
  if (made) return <InviteResultDialog title={TITLE} made={made} onClose={onClose} />
  return <InviteForm onMade={setMade} onClose={onClose} />
}

function InviteForm({ onMade, onClose }: { onMade: (made: MadeInvite) => void; onClose: () => void }) {
  const create = useZozuMutation(api.invites.create)
  const [email, setEmail] = useState('')
  const [role, setRole] = useState<Member['role']>('member')
  // Anything but a plain true counts as no, so the checkbox stays hidden until mail is known to
  // work.
  const canSendMail = useCanSendMail() === true
  const [wantsEmail, setWantsEmail] = useState(true)
  // wantsEmail starts as true even where mail can't be sent, so it must not be used alone. With
  // canSendMail false and wantsEmail true this is false, and the button reads 'Create invite'
  // instead of 'Send invite'.
  const sendEmail = canSendMail && wantsEmail
  const [problem, setProblem] = useState<string>()
  const [alone, isBusy] = useOneAtATime()

  async function submit() {
    // An invalid address ends here without a request. The same constant is compared later to mark
    // the input as invalid, so a failed request shows its message without blaming the address.
    if (!isEmailAddress(email.trim())) return setProblem(INVALID_ADDRESS)
    setProblem(undefined)
    try {
      const invite = await create({ email, role, sendEmail })
      // The added fields come after the spread, so they win over fields of the same name.
      // emailWanted records what was asked for, which lets the result tell a failed email from one
      // that was never wanted.
      onMade({ ...invite, email: email.trim().toLowerCase(), emailWanted: sendEmail })
    } catch (error) {
      setProblem(errorMessage(error))
    }
  }

  // Clears the message on each keystroke, since it spoke of the earlier text or attempt.
  function type(text: string) {
    setEmail(text)
    setProblem(undefined)
  }

  // formNoValidate turns off the browser's own check of the required email field, so an invalid
  // address reaches submit and gets the message worded here. A blank field can't get that far by
  // this button, which is disabled for it.
  const footer = (
    <>
      <Button variant="quiet" onClick={onClose}>
        Cancel
      </Button>
      <Button
        type="submit"
        formNoValidate
        variant="primary"
        disabled={!email.trim()}
        pending={isBusy}
        pendingText="Sending"
      >
        {isBusy ? 'Sending…' : sendEmail ? 'Send invite' : 'Create invite'}
      </Button>
    </>
  )
  return (
    <Dialog title={TITLE} footer={footer} onSubmit={() => alone(submit)} onClose={onClose}>
      <Fields>
        <Field label="Email" error={problem && <MetaLine line={failureLine(problem)} />}>
          <Input
            type="email"
            required
            aria-invalid={problem === INVALID_ADDRESS}
            value={email}
            onChange={(event) => type(event.target.value)}
          />
        </Field>
        <Field label="Role">
          <Choice value={role} options={ROLES.toReversed()} onChange={setRole} />
        </Field>
      </Fields>
      {canSendMail && (
        <Checkbox checked={wantsEmail} onChange={setWantsEmail}>
          Email them the invite
        </Checkbox>
      )}
      <p className="help">Single-use link, valid for 7 days.{!canSendMail && " You'll get it to pass on yourself."}</p>
    </Dialog>
  )
}
