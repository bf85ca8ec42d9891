/*
 * The dialog that creates a profile on one of the linked machines. The chosen machine decides the
 * rest: whether profiles are allowed, which lengths are offered, and whether others could read the
 * logins, which the user must then accept. These are worked out anew on each render from the few
 * things kept in state, and `isReady` gathers them into one condition for both the button and
 * `submit`.
 */
import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../../components/Button'
import { Checkbox } from '../../../components/Checkbox'
import { Choice } from '../../../components/Choice'
import { Dialog } from '../../../components/Dialog'
import { Field } from '../../../components/Field'
import { Input } from '../../../components/Input'
import { Notice } from '../../../components/Notice'
import { Picker } from '../../../components/Picker'
import { useIsShown } from '../../../lib/react/isShown'
import type { LinkedMachine } from '../../../lib/room/records'
import { useActOnce, useSession, useZozuQuery } from '../../../lib/session'
import { DAY, span } from '../../../lib/words/format'
import { keepChoices } from './keepChoices'

export function CreateProfile({ onClose }: { onClose: () => void }) {
  const { me } = useSession()
  const isShown = useIsShown()
  const machines = useZozuQuery(api.machines.linked, {}) ?? []
  const [create, isBusy] = useActOnce(api.profiles.create, { success: 'Creating profile…' })
  // Only the id is kept, and the machine is looked up in the current list. If it drops out of that
  // list, `machine` becomes undefined and the form is no longer ready.
  const [machineId, setMachineId] = useState<LinkedMachine['machineId']>()
  const [name, setName] = useState('')
  // The user's own pick, not what is sent: `keepChoices` caps it for the machine. A pick of 7 days
  // becomes 12 hours on a machine with that limit, and is 7 days again after a change to one that
  // allows 30.
  const [pickedMs, setPickedMs] = useState(7 * DAY)
  const [isAccepted, setAccepted] = useState(false)

  const machine = machines.find((listed) => listed.machineId === machineId)
  // Undefined without a machine or on the viewer's own; then no consent is needed.
  const warning = machine && readersOf(machine, me.memberId)
  const isAllowed = machine !== undefined && machine.longestProfileMs > 0
  // A name of spaces alone doesn't count, though the name is sent as typed, untrimmed.
  const isReady = isAllowed && name.trim() !== '' && (!warning || isAccepted)
  const { options, keepForMs } = keepChoices(pickedMs, machine?.longestProfileMs)
  const longest = isAllowed ? `${machine.name} keeps profiles for at most ${span(machine.longestProfileMs)}. ` : ''

  async function submit() {
    // Also narrows the type: past this line `machine` is known to be defined.
    if (!isReady) return
    // Past the check above, a warning means that the box was ticked. Without one this is
    // undefined, and spreading undefined adds no field.
    const accepted = warning && { acceptReadableByOwner: true }
    const isMade = await create({ machineId: machine.machineId, name, keepForMs, ...accepted })
    // A failed creation leaves the dialog open with what was typed. `isShown` is read after the
    // await because the dialog may have gone in the meantime.
    if (isMade && isShown.current) onClose()
  }

  const footer = (
    <>
      <Button variant="quiet" onClick={onClose}>
        Cancel
      </Button>
      <Button variant="primary" type="submit" disabled={!isReady} pending={isBusy}>
        Create profile
      </Button>
    </>
  )
  return (
    <Dialog title="New profile" onClose={onClose} onSubmit={submit} footer={footer}>
      <Field label="Machine">
        <Picker
          placeholder="Choose a machine"
          value={machineId}
          options={machines.map((one) => ({ value: one.machineId, label: `${one.name} (${whose(one, me.memberId)})` }))}
          onChange={(picked) => {
            setMachineId(picked)
            // Consent was given for the readers of one machine, so it must not carry over to the
            // next.
            setAccepted(false)
          }}
        />
      </Field>
      {machine && !isAllowed && <Notice tone="waiting">This machine doesn't allow profiles.</Notice>}
      <Field label="Name">
        <Input placeholder="My Claude login" value={name} onChange={(event) => setName(event.target.value)} />
      </Field>
      <Field label="Keep it for" help={`${longest}Deleted with its logins when it expires.`}>
        {options.length > 0 && (
          <Choice
            aria-label="How long to keep the profile"
            value={String(keepForMs)}
            options={options}
            onChange={(ms) => setPickedMs(Number(ms))}
          />
        )}
      </Field>
      {warning && (
        <Notice tone="waiting" role="alert" className="setting">
          <p>
            <b>{warning.readers} can read everything in this profile, including your logins.</b> This machine belongs to{' '}
            {warning.owner}.
          </p>
          <Checkbox checked={isAccepted} onChange={setAccepted}>
            I understand {warning.who} can read my logins here.
          </Checkbox>
        </Notice>
      )}
    </Dialog>
  )
}

/** Who else can read what a profile there holds: nobody on the viewer's own machine. */
function readersOf({ name, belongsTo }: LinkedMachine, viewerId: string) {
  // On a team machine the readers are whoever can run commands there, so the warning appears for
  // each viewer.
  if (belongsTo.kind === 'team') {
    return { readers: `Anyone who runs a command on ${name}`, owner: 'the team', who: 'my teammates' }
  }
  // On a person's machine that person is the one reader, and undefined for the viewer's own is
  // what hides the warning.
  const { memberId, name: owner } = belongsTo.member
  return memberId === viewerId ? undefined : { readers: owner, owner, who: owner }
}

function whose({ belongsTo }: LinkedMachine, viewerId: string): string {
  if (belongsTo.kind === 'team') return 'team machine'
  return belongsTo.member.memberId === viewerId ? 'yours' : `${belongsTo.member.name}'s`
}
