import { api } from '@varlo/backend/api'
import { useQueries } from 'convex/react'
import type { FunctionReturnType } from 'convex/server'
import { useCallback, useState } from 'react'
import { VellMascot } from '../../characters/VellMascot'
import { Row } from '../../components/Row'
import { UpdateReady } from '../../components/updates/UpdateReady'
import { ViewBoundary } from '../../components/ViewBoundary'
import type { SettingsSection } from '../../lib/navigation/routes'
import { useSettingsMenu } from '../../lib/navigation/settingsMenu'
import type { Preferences } from '../../lib/preferences/theme'
import type { TeamId } from '../../lib/room/records'
import { SettingsView } from '../settings/SettingsView'
import { ACCOUNT_SECTIONS } from '../settings/sections'
import { SidebarFooter } from '../sidebar/SidebarFooter'
import { Gate } from './Gate'
import { TeamForms } from './TeamForms'
import { Greeting } from './TeamGate'

const OWN_RECORD = { person: { query: api.people.me, args: {} } }

/** The window of a person who belongs to no team. */
export function NoTeamHome({ prefs, onJoined }: { prefs: Preferences; onJoined: (teamId: TeamId) => void }) {
  const name = useOwnName()
  const [section, setSection] = useState<SettingsSection>()
  const goHome = () => setSection(undefined)
  const openSettings = useCallback(() => setSection('commandLine'), [])
  useSettingsMenu(openSettings)

  return (
    <div className="window">
      <aside className="sidebar" aria-label="Sidebar">
        <div className="sidebar-top">
          <p className="sidebar-team">
            <span aria-hidden>
              <VellMascot size={22} />
            </span>
            Varlo Roda
          </p>
        </div>
        <nav className="sidebar-list" aria-label="Places">
          <Row icon="link" current={!section} onClick={goHome}>
            Teams
          </Row>
        </nav>
        <UpdateReady placement="sidebar" />
        <SidebarFooter name={name} inSettings={Boolean(section)} onSettings={openSettings} />
      </aside>
      <ViewBoundary key={section} onLeave={goHome}>
        {section ? (
          <main className="main">
            <SettingsView section={section} prefs={prefs} only={ACCOUNT_SECTIONS} onSection={setSection} />
          </main>
        ) : (
          <Gate>
            <Greeting title="No team yet">Teams add channels, calls, projects and shared agents.</Greeting>
            <div className="gate-panel">
              <TeamForms onJoined={onJoined} />
            </div>
          </Gate>
        )}
      </ViewBoundary>
    </div>
  )
}

/** Read softly: the sidebar stands outside the boundary. */
function useOwnName(): string | undefined {
  const person: FunctionReturnType<typeof api.people.me> | Error | undefined = useQueries(OWN_RECORD).person
  return person instanceof Error ? undefined : person?.name
}
