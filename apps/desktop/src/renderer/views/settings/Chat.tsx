/*
 * Shows the team's link preview switch and saves each flip at once as 'on' or 'off'. Only a stored
 * 'off' reads as off, so the switch stands on while the settings load, but is disabled until they
 * arrive. Non-admins see its state and can't change it.
 */
import { api } from '@varlo/backend/api'
import { useAct, useSession, useZozuQuery } from '../../lib/session'
import { SwitchSetting } from './pieces/Setting'
import { SettingsPage } from './pieces/SettingsPage'

export function Chat() {
  const { isAdmin } = useSession()
  const settings = useZozuQuery(api.teams.settings, {})
  const setPreviews = useAct(api.teams.setLinkPreviews, { success: 'Saved.' })
  return (
    <SettingsPage title="Chat">
      <SwitchSetting
        label="Link previews"
        help="Shows the title, description and image for links. The server fetches public pages, never your app, so a link can't learn your address."
        on={settings?.linkPreviews !== 'off'}
        disabled={!isAdmin || !settings}
        onChange={(on) => setPreviews({ linkPreviews: on ? 'on' : 'off' })}
      >
        {!isAdmin && <p className="help">Only admins can change this.</p>}
      </SwitchSetting>
    </SettingsPage>
  )
}
