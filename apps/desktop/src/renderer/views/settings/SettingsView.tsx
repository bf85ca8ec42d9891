/*
 * Draws the settings sidebar and the page for the chosen section. The section is owned by the
 * parent: a click on a row reports the key, and the new section comes back as a prop. The boundary
 * around the page is keyed by section, so switching sections mounts it afresh and an error or page
 * state from one section doesn't carry over to the next.
 */
import { Fragment, useEffect } from 'react'
import { Heading } from '../../components/Heading'
import { Row } from '../../components/Row'
import { ViewBoundary } from '../../components/ViewBoundary'
import { SETTINGS_SECTIONS, type SettingsSection } from '../../lib/navigation/routes'
import type { Preferences } from '../../lib/preferences/theme'
import { fetchPages, PAGES, SECTIONS } from './sections'
import './settings.css'

// Long enough for the first page to have drawn.
const FIRST_PAGE_MS = 300

interface SettingsViewProps {
  section: SettingsSection
  prefs: Preferences
  only?: SettingsSection[]
  onSection: (section: SettingsSection) => void
}

export function SettingsView({ section, prefs, only, onSection }: SettingsViewProps) {
  // Without only, every section is listed; an empty array lists none. The order is that of
  // SETTINGS_SECTIONS, not of only.
  const shown = SETTINGS_SECTIONS.filter((key) => only?.includes(key) ?? true)
  // A heading is drawn where a row's group differs from the row before, and the first row is
  // compared with undefined. Groups A, A, B give two headings, but A, B, A would give three, so
  // sections of one group must stand together.
  const rows = shown.map((key) => ({ key, ...SECTIONS[key] }))
  const Page = PAGES[section]
  // Puts off fetching the other pages so that it doesn't compete with the first one. It runs once
  // per mount, and leaving before the time is up cancels it.
  useEffect(() => {
    const timer = setTimeout(fetchPages, FIRST_PAGE_MS)
    return () => clearTimeout(timer)
  }, [])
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
