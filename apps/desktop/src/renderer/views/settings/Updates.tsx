/*
 * Shows the app's version, the state of its updates and the switch for opening it at login.
 * Updates gathers the state and actions from hooks and from WithRestartActions, and UpdatesView
 * draws them from props alone. Both the update state and the login state can be undefined, and the
 * view has to draw in that case.
 */
import { canCheckNow, type LoginItemState, type UpdateState } from '../../../shared/updateSpec'
import { Button } from '../../components/Button'
import { Tag } from '../../components/Chip'
import { type RestartActions, WithRestartActions } from '../../components/updates/RestartActions'
import { UpdateReadyView } from '../../components/updates/UpdateReady'
import { useNow } from '../../lib/react/useNow'
import { errorMessage } from '../../lib/room/errorMessage'
import { useToast } from '../../lib/signals/toaster'
import { updateStatus } from '../../lib/updates/updateStatus'
import { checkForUpdates, useOpenAtLogin, useUpdates } from '../../lib/updates/updates'
import { MINUTE } from '../../lib/words/format'
import { Setting, SwitchSetting } from './pieces/Setting'
import { SettingsPage } from './pieces/SettingsPage'

const HOW_THEY_INSTALL =
  'Updates download in the background and install when you restart or quit. Otherwise Varlo Roda restarts by itself once this computer is idle for 30 minutes or locked, but never during a call or while terminals run on it.'

/**
 * undefined means not known yet or not available. The version then reads 'Unknown', the check
 * button is disabled, and the login switch is left out.
 */
interface UpdatesViewProps {
  state: UpdateState | undefined
  onCheck: () => unknown
  restart: RestartActions
  openAtLogin: LoginItemState | undefined
  onOpenAtLogin: (on: boolean) => void
}

/**
 * Connects the view to the running app. A failed change of the login setting is caught here and
 * shown as a toast, since the view ignores what its callback returns.
 */
export function Updates() {
  const toast = useToast()
  const state = useUpdates()
  const [openAtLogin, setOpenAtLogin] = useOpenAtLogin()
  return (
    <WithRestartActions>
      {(actions) => (
        <UpdatesView
          state={state}
          onCheck={checkForUpdates}
          restart={actions}
          openAtLogin={openAtLogin}
          onOpenAtLogin={(on) => setOpenAtLogin(on).catch((error) => toast.show(errorMessage(error)))}
        />
      )}
    </WithRestartActions>
  )
}

/**
 * The install help is left out while the state is missing or its phase is 'off', as it describes
 * updates that wouldn't come. The login switch needs supported to be true; the approval note can
 * appear under it whether the switch is on or off.
 */
export function UpdatesView({ state, onCheck, restart, openAtLogin, onOpenAtLogin }: UpdatesViewProps) {
  // A clock value with a step of one minute, handed to updateStatus so that its wording can be
  // worked out against the present time.
  const now = useNow(MINUTE)
  // Changes just the button's label. Whether it can be pressed is decided by canCheckNow, so the
  // two must agree on what the 'checking' phase means.
  const isChecking = state?.phase === 'checking'
  return (
    <SettingsPage title="Updates">
      <Setting label="Version" help={state && state.phase !== 'off' && HOW_THEY_INSTALL}>
        <p className="settings-buttons">
          {state?.version ?? 'Unknown'}
          {state?.channel === 'test' && <Tag boxed>Test build</Tag>}
        </p>
        <div className="settings-buttons">
          <Button disabled={!state || !canCheckNow(state)} onClick={() => void onCheck()}>
            {isChecking ? 'Checking' : 'Check for updates'}
          </Button>
          <UpdateReadyView placement="settings" state={state} actions={restart} />
          <p className="soft" role="status">
            {updateStatus(state, now)}
          </p>
        </div>
      </Setting>
      {openAtLogin?.supported && (
        <SwitchSetting
          label="Open at login"
          help="Starts Varlo Roda and its bridge when you log in."
          on={openAtLogin.on}
          onChange={onOpenAtLogin}
        >
          {openAtLogin.needsApproval && (
            <p className="help">Allow Varlo Roda in System Settings, General, Login Items.</p>
          )}
        </SwitchSetting>
      )}
    </SettingsPage>
  )
}
