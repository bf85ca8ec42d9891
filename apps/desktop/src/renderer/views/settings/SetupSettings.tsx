/*
 * Shows the system permissions and the bridge command of this computer, with a button to run setup
 * again. The permission state comes from a hook and goes to the list together with its setter, so
 * what the list reports back updates this page too. The bridge part appears only when its own hook
 * says so.
 */
import { Button } from '../../components/Button'
import { useBridgeCli } from '../../lib/app/bridgeCli'
import { desktopPermissions, usePermissions } from '../../lib/app/permissions'
import { useNav } from '../../lib/navigation/nav'
import { BridgeCliRow } from './commandLine/BridgeCliRow'
import { PermissionList } from './pieces/PermissionList'
import { Setting } from './pieces/Setting'
import { SettingsPage } from './pieces/SettingsPage'

export function SetupSettings() {
  const { runSetup } = useNav()
  const { state, setState } = usePermissions(desktopPermissions)
  const cli = useBridgeCli()
  // False while the state is still unknown. The page then says 'computer' and shows the permission
  // list without a state, so it doesn't claim that no permissions are needed before the platform
  // is known.
  const isMac = state?.platform === 'darwin'
  const place = isMac ? 'Mac' : 'computer'
  return (
    <SettingsPage title="Setup" actions={<Button onClick={runSetup}>Run setup again</Button>}>
      <Setting label={`Permissions on this ${place}`}>
        {isMac || !state ? (
          <PermissionList api={desktopPermissions} state={state} onState={setState} />
        ) : (
          <p className="help">No system permissions required.</p>
        )}
      </Setting>
      {cli.isShown && (
        <Setting label={`Bridge on this ${place}`}>
          <BridgeCliRow cli={cli} />
        </Setting>
      )}
    </SettingsPage>
  )
}
