/*
 * Puts together the members page: the table, the waiting invites, the reminder switch and the
 * dialog for a new invite. The page itself holds just whether that dialog is open. Non-admins see
 * the same content with its actions disabled and a line that says why.
 */
import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../components/Button'
import { Field } from '../../components/Field'
import { OnOff } from '../../components/OnOff'
import { Tip } from '../../components/Tip'
import { TitleRow } from '../../components/TitleRow'
import { useAct, useSession, useZozuQuery } from '../../lib/session'
import { InviteDialog } from './InviteDialog'
import { MembersTable } from './MembersTable'
import { WaitingInvites } from './WaitingInvites'
import './members.css'

export function Members() {
  const { isAdmin } = useSession()
  // The invite button is aria-disabled for non-admins, not disabled, so it can still be focused
  // and clicked. Its click therefore sets this to isAdmin, which leaves the dialog closed for
  // them.
  const [isInviting, setInviting] = useState(false)
  return (
    <>
      <TitleRow title="Members">
        <Tip label="Only admins can invite people." disabled={isAdmin}>
          <Button variant="primary" icon="plus" aria-disabled={!isAdmin} onClick={() => setInviting(isAdmin)}>
            Invite someone
          </Button>
        </Tip>
      </TitleRow>
      <div className="settings-page">
        <MembersTable />
        {!isAdmin && <p className="help">Only admins can manage members and invites.</p>}
        <WaitingInvites />
        <InviteReminders />
      </div>
      {isInviting && <InviteDialog onClose={() => setInviting(false)} />}
    </>
  )
}

/**
 * Saves each flip at once. Only a stored 'off' reads as off, so the switch stands on but disabled
 * while the settings load.
 */
function InviteReminders() {
  const { isAdmin } = useSession()
  const settings = useZozuQuery(api.teams.settings, {})
  const setReminders = useAct(api.teams.setInviteReminders)
  // Conditions that don't hold leave false in the list, which the filter drops before joining, so
  // no stray words or double spaces appear. The mail sentence needs an explicit false: while
  // settings is undefined it stays out, so it doesn't flash during loading.
  const help = [
    "Sends one reminder email after 3 days if an invite isn't accepted.",
    settings?.canSendMail === false && "This room isn't set up to send email yet.",
    !isAdmin && 'Only admins can change this.',
  ]
  return (
    <Field label="Invite reminders" help={help.filter(Boolean).join(' ')} className="setting">
      <OnOff
        on={settings?.inviteReminders !== 'off'}
        disabled={!isAdmin || !settings}
        onChange={(on) => setReminders({ inviteReminders: on ? 'on' : 'off' })}
      />
    </Field>
  )
}
