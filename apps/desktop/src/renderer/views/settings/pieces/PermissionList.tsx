/*
 * Lists the app's permissions with their state and, where there is something to do, a button for
 * it. The caller owns the state: a row derives its action from kind and status through
 * `actionFor`, `press` carries that out, and the answer to a system question goes back up through
 * `onState`. Opening System Settings or sending a test returns no state here, so the row just
 * remembers the press and changes its words.
 */
import { type DragEvent, useState } from 'react'
import {
  actionFor,
  PERMISSION_KINDS,
  type PermissionKind,
  type PermissionStatus,
  type PermissionsState,
} from '../../../../shared/permissionsSpec'
import { VellMascot } from '../../../characters/VellMascot'
import { Button } from '../../../components/Button'
import type { IconName } from '../../../components/Icon'
import type { PermissionAccess } from '../../../lib/app/permissions'
import { StatusList, StatusRow, StatusWord } from './StatusRow'

const PERMISSION_META: Record<PermissionKind, { label: string; icon: IconName; line: string }> = {
  microphone: { label: 'Microphone', icon: 'mic', line: 'For voice in calls.' },
  camera: { label: 'Camera', icon: 'camera', line: 'For video in calls.' },
  screen: { label: 'Screen Recording', icon: 'screen', line: 'For screen sharing in calls.' },
  notifications: { label: 'Notifications', icon: 'bell', line: 'Alerts when something needs you.' },
}

const STATUS_LABEL: Record<PermissionStatus, string> = {
  granted: 'Allowed',
  denied: 'Off',
  'not-determined': 'Not requested',
  restricted: 'Managed by your organization',
  unknown: 'Not tested',
}

/**
 * Generic so that the list can take `null` while nothing is loaded, whereas a row can count on a
 * real state.
 */
interface PermissionProps<State> {
  api: PermissionAccess
  state: State
  onState: (state: PermissionsState) => void
}

/**
 * With a `null` state the list stays in place, empty and marked busy, and the rows follow once the
 * state arrives.
 */
export function PermissionList({ state, ...rest }: PermissionProps<PermissionsState | null>) {
  return (
    <StatusList aria-label="Permissions" aria-busy={!state}>
      {state && PERMISSION_KINDS.map((kind) => <PermissionRow key={kind} kind={kind} state={state} {...rest} />)}
    </StatusList>
  )
}

function PermissionRow({ kind, api, state, onState }: PermissionProps<PermissionsState> & { kind: PermissionKind }) {
  const [wasPressed, setPressed] = useState(false)
  const { label, icon, line } = PERMISSION_META[kind]
  const isSent = kind === 'notifications' && wasPressed
  const status = isSent ? 'unknown' : state.statuses[kind]
  const action = actionFor(kind, status)
  // Both of these actions lead to System Settings, so they share a button text and a spoken label
  // that names the permission.
  const opensPane = action === 'list' || action === 'switch-on'

  async function press() {
    // When `ask` yields null or undefined, the present state is handed back unchanged. This path
    // returns before `setPressed`, so asking doesn't count as a press.
    if (action === 'ask') return onState((await api.ask(kind)) ?? state)
    // Set before the await, so the words change at once, however long the call takes.
    setPressed(true)
    await (opensPane ? api.open(kind) : api.testNotification())
  }

  const side = (
    <>
      <StatusWord mark={status === 'granted' ? 'good' : status === 'denied' ? 'bad' : undefined}>
        {isSent ? 'Sent' : STATUS_LABEL[status]}
      </StatusWord>
      {action !== 'none' && (
        <Button small aria-label={opensPane ? `Open ${label} in System Settings` : undefined} onClick={press}>
          {opensPane ? 'System Settings' : action === 'ask' ? 'Allow' : 'Send test'}
        </Button>
      )}
    </>
  )
  // For 'switch-on' the instruction takes the place of the usual line after a press; for 'list' it
  // comes from `ScreenHint` below the row.
  const shownLine = action === 'switch-on' && wasPressed ? 'Enable it in System Settings, then reopen the app.' : line
  return (
    <StatusRow icon={icon} title={<b>{label}</b>} line={shownLine} side={side}>
      {action === 'list' && <ScreenHint api={api} state={state} wasOpened={wasPressed} />}
    </StatusRow>
  )
}

/**
 * The tile to drag exists only in a packaged app; otherwise the words speak of the toggle alone.
 * The first text of a pair stands until the pane was opened from this row, the second after that.
 */
function ScreenHint({ api, state, wasOpened }: { api: PermissionAccess; state: PermissionsState; wasOpened: boolean }) {
  const { packaged, appName } = state
  const [before, after] = packaged
    ? [
        'Open System Settings and drag this into the list.',
        'Drag Varlo Roda into the list or toggle it on, then reopen the app.',
      ]
    : ['Open System Settings and toggle it on.', 'Toggle it on in the list, then reopen the app.']

  // The list takes the app's bundle, which only the main process can drag.
  function dragApp(event: DragEvent) {
    // Cancels the browser's own drag of the element, so that it doesn't compete with the one
    // `api.drag()` asks for.
    event.preventDefault()
    api.drag()
  }

  return (
    <div className="settings-buttons">
      {packaged && (
        <span
          className="app-tile"
          role="img"
          aria-label={`${appName}, drag into the Screen Recording list`}
          title="Drag into the list in System Settings"
          draggable
          onDragStart={dragApp}
        >
          <VellMascot size={22} reacts={false} still />
          {appName}
        </span>
      )}
      <span className="help">{wasOpened ? after : before}</span>
    </div>
  )
}
