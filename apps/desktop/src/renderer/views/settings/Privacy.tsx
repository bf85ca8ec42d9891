/*
 * Lets the person switch usage reporting on or off through the shared usage data hook. Where
 * reporting isn't available the switch shows off and is disabled, whatever the stored choice is:
 * available false with on true still gives off. A note then explains why, and the stored choice
 * isn't changed by this.
 */
import { useUsageData } from '../../lib/reports/analytics'
import { SwitchSetting } from './pieces/Setting'
import { SettingsPage } from './pieces/SettingsPage'

export function Privacy() {
  const { on, setOn, available } = useUsageData()
  return (
    <SettingsPage title="Privacy">
      <SwitchSetting
        label="Share usage data"
        help="Sends usage events (actions, harness types, and member and team IDs) to Dalvi Orrent. Never includes your name, email, messages, terminal output, transcripts, files or web addresses."
        on={available && on}
        disabled={!available}
        onChange={setOn}
      >
        <p className="help">
          Session recordings mask all text and exclude terminals, files, Spaces, and shared browsers. Turning this off
          stops it on this computer right away.
        </p>
        {!available && <p className="help">Usage reporting is disabled in this build.</p>}
      </SwitchSetting>
    </SettingsPage>
  )
}
