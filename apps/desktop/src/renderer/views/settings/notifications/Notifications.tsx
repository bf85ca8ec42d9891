import { api } from '@varlo/backend/api'
import { VellMascot } from '../../../characters/VellMascot'
import { Button } from '../../../components/Button'
import { Icon } from '../../../components/Icon'
import { desktopPermissions, usePermissions } from '../../../lib/app/permissions'
import type { Preferences } from '../../../lib/preferences/theme'
import { useAct, useZozuQuery } from '../../../lib/session'
import { CUE_NAMES, CUES, playCue } from '../../../lib/signals/sound'
import { Setting, SwitchSetting } from '../pieces/Setting'
import { SettingsPage } from '../pieces/SettingsPage'
import { useCanSendMail } from '../useCanSendMail'
import { BannerPreview, SAMPLES } from './BannerPreview'
import './notifications.css'

export function Notifications({ prefs }: { prefs: Preferences }) {
  return (
    <SettingsPage title="Notifications">
      <div className="notifications-sounds">
        <SwitchSetting
          label="Sounds"
          help="Audio cues for requests, control changes, mentions, and calls."
          on={prefs.sounds}
          onChange={prefs.setSounds}
        >
          <ul className="settings-buttons" aria-label="Play a cue">
            {CUE_NAMES.map((cue) => (
              <li key={cue}>
                <Button small icon="play" onClick={() => playCue(cue, { preview: true })}>
                  {CUES[cue].label}
                </Button>
              </li>
            ))}
          </ul>
        </SwitchSetting>
        <VellMascot size={88} />
      </div>
      <Banners prefs={prefs} />
      <EmailNotifications />
    </SettingsPage>
  )
}

function Banners({ prefs }: { prefs: Preferences }) {
  const status = usePermissions(desktopPermissions).state?.statuses.notifications
  return (
    <SwitchSetting
      label="System notifications"
      help="Show banners for requests, control changes, mentions, and direct messages while the app is in the background."
      on={prefs.notifications}
      onChange={prefs.setNotifications}
    >
      {(status === 'denied' || status === 'restricted') && (
        <p className="settings-buttons" role="status">
          <Icon name="alert" className="bad" />
          Blocked in system settings.
          <Button small onClick={() => desktopPermissions.open('notifications')}>
            Open settings
          </Button>
        </p>
      )}
      <p className="help">Risky approvals open the app instead of showing Allow on the banner.</p>
      <section className="notifications-banners" aria-label="Preview of the banners">
        {SAMPLES.map((request) => (
          <BannerPreview key={request.id} request={request} />
        ))}
      </section>
    </SwitchSetting>
  )
}

function EmailNotifications() {
  const settings = useZozuQuery(api.members.emailNotifications, {})
  const set = useAct(api.members.setEmailNotifications)
  const canSendMail = useCanSendMail()
  const email = settings?.email
  const address = email ? `Sent to ${email}.` : 'No email address on your account.'
  return (
    <Setting
      label="Email notifications"
      note={settings && canSendMail !== undefined && (canSendMail ? address : "This room can't send mail.")}
    >
      <SwitchSetting
        label="Someone you invited joins"
        help="Email you when someone accepts an invite you or your agents sent."
        on={Boolean(email) && canSendMail !== false && settings?.joined !== 'off'}
        disabled={!email || !canSendMail}
        onChange={(on) => set({ joined: on ? 'on' : 'off' })}
      />
    </Setting>
  )
}
