import { IconButton } from '../../components/IconButton'
import { Modal } from '../../components/Modal'
import { ViewBoundary } from '../../components/ViewBoundary'
import { useNav } from '../../lib/navigation/nav'
import { INBOX_ROUTE, type SettingsSection } from '../../lib/navigation/routes'
import type { Preferences } from '../../lib/preferences/theme'
import { SettingsView } from '../settings/SettingsView'

interface SettingsOverlayProps {
  section: SettingsSection
  prefs: Preferences
  onClose: () => void
}

export function SettingsOverlay({ section, prefs, onClose }: SettingsOverlayProps) {
  const nav = useNav()
  return (
    <Modal className="settings-overlay" aria-label="Settings" onClose={onClose}>
      <ViewBoundary onLeave={() => nav.go(INBOX_ROUTE)}>
        <SettingsView
          section={section}
          prefs={prefs}
          onSection={(next) => nav.go({ name: 'settings', section: next })}
        />
      </ViewBoundary>
      <IconButton className="settings-close" icon="close" label="Close settings" onClick={onClose} />
    </Modal>
  )
}
