/*
 * Asks for the name and size of a new cloud machine and creates it. The outer component binds the
 * dialog to the backend's settings query and create action, and the view works from props alone.
 * Settings may still be loading or may say that the cloud isn't configured, and in both cases the
 * submit stays blocked. A successful creation is tracked first, then closes the dialog.
 */
import { api } from '@varlo/backend/api'
import { IDLE_MINUTES, REGION, USUAL_VCPUS, VCPU_CHOICES } from '@varlo/backend/lib/cloudRules'
import { Fragment, useState } from 'react'
import { Button } from '../../../components/Button'
import { Cmd } from '../../../components/Cmd'
import { Dialog } from '../../../components/Dialog'
import { Field } from '../../../components/Field'
import { Notice } from '../../../components/Notice'
import { Picker } from '../../../components/Picker'
import { useIsShown } from '../../../lib/react/isShown'
import { useOneAtATime } from '../../../lib/react/oneAtATime'
import { track } from '../../../lib/reports/analytics'
import type { CloudSettings } from '../../../lib/room/records'
import { useAct, useZozuQuery } from '../../../lib/session'
import { MachineNameField } from '../pairing/MachineNameField'
import { sizeWords } from './cloudWords'

export function CloudMachineDialog({ onClose }: { onClose: () => void }) {
  const settings = useZozuQuery(api.cloudMachines.settings, {})
  const create = useAct(api.cloudMachines.create, { success: 'Setting up the cloud machine' })
  return <CloudMachineDialogView settings={settings} create={create} onClose={onClose} />
}

/**
 * `settings` is undefined until the query has answered. The view accepts that and draws itself
 * from the built-in rules meanwhile.
 */
interface CloudMachineDialogViewProps {
  settings: CloudSettings | undefined
  create: (machine: { name: string; vcpus: number }) => Promise<unknown>
  onClose: () => void
}

export function CloudMachineDialogView({ settings, create, onClose }: CloudMachineDialogViewProps) {
  // A default steps in for each field that is undefined, so the size list and help text are
  // complete during loading. `configured` and `missing` have no default on purpose of the checks
  // below: undefined means not known yet, which differs from false.
  const {
    vcpuChoices = VCPU_CHOICES,
    region = REGION,
    idleMinutes = IDLE_MINUTES,
    configured,
    missing,
  } = settings ?? {}
  const [name, setName] = useState('')
  // Kept as a number, while the picker deals in strings. A choice of 4 is offered as "4" and
  // turned back with `Number` when picked.
  const [vcpus, setVcpus] = useState(USUAL_VCPUS)
  const isShown = useIsShown()
  const [alone, isBusy] = useOneAtATime()
  // With `configured` undefined this isn't true, so nothing can be added during loading. The
  // notice tests for exactly false and therefore doesn't flash up in that time.
  const isReady = configured && name.trim() !== ''

  // The readiness check is repeated here, so the rule doesn't rest on the disabled button alone. A
  // falsy result from `alone` ends the function: nothing is tracked and the dialog stays open with
  // its input.
  async function add() {
    if (!isReady || !(await alone(() => create({ name, vcpus })))) return
    track('cloud_machine_created')
    // Read after the wait, through a ref, because the person may have closed the dialog while the
    // machine was being created. `onClose` is then not called a second time.
    if (isShown.current) onClose()
  }

  const footer = (
    <>
      <Button variant="quiet" onClick={onClose}>
        Cancel
      </Button>
      <Button variant="primary" type="submit" disabled={!isReady} pending={isBusy}>
        Add machine
      </Button>
    </>
  )
  return (
    <Dialog title="Add a cloud machine" onClose={onClose} onSubmit={add} footer={footer}>
      {configured === false && (
        <Notice tone="waiting">
          Cloud machines aren't configured yet. Set{' '}
          {missing?.map((setting, index) => (
            <Fragment key={setting}>
              {index > 0 && ', '}
              <Cmd>{setting}</Cmd>
            </Fragment>
          ))}{' '}
          in the Convex environment.
        </Notice>
      )}
      <MachineNameField placeholder="team-linux" value={name} onChange={setName} readOnly={isBusy} />
      <Field
        label="Size"
        help={`Linux on Vercel Sandbox (${region}). Starts when work needs it, stops after ${idleMinutes} minutes with no live work, and is billed only while it runs, plus its kept disk.`}
      >
        <Picker
          value={String(vcpus)}
          options={vcpuChoices.map((choice) => ({ value: String(choice), label: sizeWords(choice) }))}
          onChange={(choice) => setVcpus(Number(choice))}
        />
      </Field>
    </Dialog>
  )
}
