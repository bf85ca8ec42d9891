/*
 * Shows one cloud machine's state, last error and controls in its settings. The outer component
 * turns three backend actions into functions without arguments and adds the admin flag and the
 * clock; the view draws from these and from the `cloud` record. Starting happens at a press, while
 * stopping and deleting first go through a confirmation. State isn't changed locally after an
 * action, so the display follows whatever record is passed in next.
 */
import { api } from '@varlo/backend/api'
import { type CloudMachine, type CloudState, isGone, isUp } from '@varlo/backend/lib/cloudRules'
import { useState } from 'react'
import { Button } from '../../../components/Button'
import { Chip } from '../../../components/Chip'
import { ConfirmDialog } from '../../../components/ConfirmDialog'
import { Icon, type IconName } from '../../../components/Icon'
import { Notice } from '../../../components/Notice'
import { useNow } from '../../../lib/react/useNow'
import type { Machine } from '../../../lib/room/records'
import { useAct, useSession } from '../../../lib/session'
import { counted } from '../../../lib/words/format'
import { Path } from '../pieces/Command'
import { Setting } from '../pieces/Setting'
import { detailLine, sizeWords, stateWord } from './cloudWords'
import './cloud.css'

/**
 * The states left out, which are creating, starting, stopping and deleting, are still in progress
 * and fall back to the "working" icon in the view.
 */
const ICONS: Partial<Record<CloudState, IconName>> = {
  failed: 'alert',
  running: 'check',
  stopped: 'stop',
  deleted: 'stop',
}

interface CloudProps {
  machine: Pick<Machine, 'machineId' | 'name' | 'liveTerminals'>
  cloud: CloudMachine
}

export function CloudMachineSection(props: CloudProps) {
  const { machineId } = props.machine
  const start = useAct(api.cloudMachines.start, { success: 'Starting the cloud machine' })
  const stop = useAct(api.cloudMachines.stop, { success: 'Stopping the cloud machine' })
  const remove = useAct(api.cloudMachines.remove, { success: 'Deleting the cloud machine' })
  // Each function closes over this machine's id, so the view can't act on another one.
  const actions = {
    start: () => start({ machineId }),
    stop: () => stop({ machineId }),
    remove: () => remove({ machineId }),
  }
  return <CloudMachineView {...props} isAdmin={useSession().isAdmin} now={useNow(30_000)} actions={actions} />
}

/**
 * The clock comes in as a prop, which makes the relative times in the view depend on its input
 * alone.
 */
interface CloudMachineViewProps extends CloudProps {
  isAdmin: boolean
  now: number
  actions: Record<'start' | 'stop' | 'remove', () => Promise<unknown>>
}

export function CloudMachineView({ machine, cloud, isAdmin, now, actions }: CloudMachineViewProps) {
  const { state, region, vcpus, idleMinutes, lastError } = cloud
  // One value for both questions, so the two confirmations can't be open together. Undefined means
  // that neither is.
  const [asked, setAsked] = useState<'stop' | 'remove'>()
  const close = () => setAsked(undefined)
  const name = <span className="digits">{machine.name}</span>
  // A machine that is stopping is ruled out by name, besides those that `isUp` covers. Anyone may
  // start a machine; the stop and delete buttons further down also need an admin.
  const canStart = !isUp(state) && state !== 'stopping'
  const hint = `Starts when a terminal or run needs it and stops after ${idleMinutes} minutes with no live work. The disk is kept, but runs going when it stops don't come back.`
  // The error text is split on a pattern with a capturing group, so paths land on the odd indexes.
  // "Can't read /etc/hosts now" gives "Can't read ", "/etc/hosts" and " now", and index 1 becomes
  // a `Path`. A text that begins with a path yields an empty string first, which keeps the parity.
  // The lookbehind wants a blank or the start before the path, so "read/write" stays whole. In a
  // confirmation, `close` runs once the action's promise fulfils; a rejection leaves the question
  // open.
  return (
    <Setting label="Cloud machine" help={hint}>
      <p className="settings-buttons">
        <Chip role="status" icon={ICONS[state] ?? 'working'} amber={state === 'failed'}>
          {stateWord(cloud)}
        </Chip>
        <span className="hush">{`Linux on Vercel Sandbox (${region}) · ${sizeWords(vcpus)} RAM`}</span>
      </p>
      <p className="soft">{detailLine(cloud, machine.liveTerminals, now)}</p>
      {lastError && (
        <Notice tone="failed" role="alert" className="cloud-note">
          <Icon name="alert" className="bad" />
          <p className="grow">
            {lastError
              .split(/(?<!\S)(~?\/\S+)/)
              .map((part, index) => (index % 2 ? <Path key={index}>{part}</Path> : part))}
          </p>
        </Notice>
      )}
      {!isGone(state) && (canStart || isAdmin) && (
        <div className="settings-buttons">
          {canStart && (
            <Button variant="primary" onClick={actions.start}>
              Start
            </Button>
          )}
          {isAdmin && state !== 'stopped' && state !== 'stopping' && (
            <Button onClick={() => setAsked('stop')}>Stop now</Button>
          )}
          {isAdmin && (
            <Button variant="danger" onClick={() => setAsked('remove')}>
              Delete this cloud machine
            </Button>
          )}
        </div>
      )}
      {asked === 'stop' && (
        <ConfirmDialog
          title="Stop this cloud machine?"
          confirmLabel="Stop"
          onConfirm={() => actions.stop().then(close)}
          onClose={close}
        >
          {name} stops now. {counted(machine.liveTerminals, 'live terminal')} end, and its runs stop. Its disk, settings
          and profiles are kept.
        </ConfirmDialog>
      )}
      {asked === 'remove' && (
        <ConfirmDialog
          title="Delete this cloud machine?"
          confirmLabel="Delete"
          danger
          onConfirm={() => actions.remove().then(close)}
          onClose={close}
        >
          {name}, its disk, and all profiles will be permanently deleted. This can't be undone.
        </ConfirmDialog>
      )}
    </Setting>
  )
}
