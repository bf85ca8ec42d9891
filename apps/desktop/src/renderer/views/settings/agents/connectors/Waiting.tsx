import { api } from '@varlo/backend/api'
import { cutWhole } from '@varlo/protocol/cutWhole'
import { useQuery } from 'convex/react'
import { useState } from 'react'
import { Button } from '../../../../components/Button'
import { Field } from '../../../../components/Field'
import { Input } from '../../../../components/Input'
import { Picker } from '../../../../components/Picker'
import type { Connector } from '../../../../lib/room/records'
import { useAccountAct, useSession } from '../../../../lib/session'
import { agoText } from '../../../../lib/words/format'
import { StatusRow } from '../../pieces/StatusRow'
import { DEFAULT_SCOPES, ScopePicker } from '../keys/ScopePicker'
import { From } from './From'

const NAME_LENGTH = 24

/** An assistant that has signed in, to be approved into one of the person's teams. */
export function Waiting({ connector }: { connector: Connector }) {
  const { connectorId, label, createdAt } = connector
  const { team: openTeam } = useSession()
  const teams = useQuery(api.teams.mine, {}) ?? []
  const [isOpen, setOpen] = useState(false)
  const [isAdded, setAdded] = useState(false)
  const [name, setName] = useState(cutWhole(label, NAME_LENGTH))
  const [chosenId, setChosenId] = useState(openTeam.teamId)
  const [scopes, setScopes] = useState(DEFAULT_SCOPES)
  const team = teams.find(({ teamId }) => teamId === chosenId) ?? openTeam
  const approve = useAccountAct(api.connectors.approve, { success: `${name.trim()} joined ${team.name}` })
  const remove = useAccountAct(api.connectors.remove, { success: `Declined ${label}` })

  async function add() {
    if (await approve({ teamId: team.teamId, connectorId, name, scopes })) setAdded(true)
  }

  const decline = (
    <Button variant="quiet" onClick={() => remove({ connectorId })}>
      Decline
    </Button>
  )
  const line = (
    <>
      Signed in with your account
      <From connector={connector} />, {agoText(createdAt)}. Has no access until approved.
    </>
  )
  const buttons = (
    <>
      <Button data-focus-heir onClick={() => setOpen(true)}>
        Review
      </Button>
      {decline}
    </>
  )
  return (
    <StatusRow title={<b>{label}</b>} line={line} side={!isOpen && buttons}>
      {isOpen && (
        <div className="agents-form">
          <Field label="Name">
            <Input autoFocus value={name} maxLength={NAME_LENGTH} onChange={({ target }) => setName(target.value)} />
          </Field>
          {teams.length > 1 && (
            <Field label="Team">
              <Picker
                value={team.teamId}
                options={teams.map(({ teamId, name }) => ({ value: teamId, label: name }))}
                onChange={setChosenId}
              />
            </Field>
          )}
          <ScopePicker
            value={scopes}
            onChange={setScopes}
            help="Limited to your permissions. You are accountable for its actions."
          />
          <div className="settings-buttons">
            <Button variant="primary" disabled={!name.trim() || scopes.length === 0 || isAdded} onClick={add}>
              Add to {team.name}
            </Button>
            {decline}
            <Button variant="quiet" onClick={() => setOpen(false)}>
              Cancel
            </Button>
          </div>
        </div>
      )}
    </StatusRow>
  )
}
