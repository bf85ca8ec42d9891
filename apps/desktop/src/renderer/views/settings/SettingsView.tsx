import { type ComponentType, Fragment } from 'react'
import { Heading } from '../../components/Heading'
import type { IconName } from '../../components/Icon'
import { Row } from '../../components/Row'
import { ViewBoundary } from '../../components/ViewBoundary'
import { SETTINGS_SECTIONS, type SettingsSection } from '../../lib/navigation/routes'
import type { Preferences } from '../../lib/preferences/theme'
import { onDemand } from '../onDemand'
import './settings.css'

interface Section {
  label: string
  icon: IconName
  group: string
  /** A `TitleRow`, then a `.settings-page`. */
  Page: ComponentType<{ prefs: Preferences }>
}

const SECTIONS: Record<SettingsSection, Section> = {
  members: {
    label: 'Members',
    icon: 'user',
    group: 'Team',
    Page: onDemand(async () => (await import('./Members')).Members),
  },
  appearance: {
    label: 'Appearance',
    icon: 'sun',
    group: 'You',
    Page: onDemand(async () => (await import('./Appearance')).Appearance),
  },
}

/** What belongs to the person, and is there without a team. */
export const ACCOUNT_SECTIONS: SettingsSection[] = ['appearance']

interface SettingsViewProps {
  section: SettingsSection
  prefs: Preferences
  only?: SettingsSection[]
  onSection: (section: SettingsSection) => void
}

export function SettingsView({ section, prefs, only, onSection }: SettingsViewProps) {
  const rows = SETTINGS_SECTIONS.filter((key) => only?.includes(key) ?? true).map((key) => ({ key, ...SECTIONS[key] }))
  const { Page } = SECTIONS[section]
  return (
    <div className="settings">
      <nav aria-label="Settings sections">
        <h1>Settings</h1>
        {rows.map(({ key, label, icon, group }, index) => (
          <Fragment key={key}>
            {group !== rows[index - 1]?.group && <Heading>{group}</Heading>}
            <Row icon={icon} current={key === section} onClick={() => onSection(key)}>
              {label}
            </Row>
          </Fragment>
        ))}
      </nav>
      <div className="settings-pane">
        <ViewBoundary key={section}>
          <Page prefs={prefs} />
        </ViewBoundary>
      </div>
    </div>
  )
}
