import { useCallback, useEffect, useMemo, useState } from 'react'
import type { EventName } from '../../../shared/analyticsSpec'
import { ViewBoundary } from '../../components/ViewBoundary'
import { PairContext } from '../../lib/app/pairing'
import { CallProvider } from '../../lib/call/CallProvider'
import { InboxOptionsContext } from '../../lib/navigation/inboxOptions'
import { Covered, createNav, NavContext, PlaceContext } from '../../lib/navigation/nav'
import { START_PLACE } from '../../lib/navigation/place'
import { INBOX_ROUTE, type Route, SETTINGS_ROUTE } from '../../lib/navigation/routes'
import { useSettingsMenu } from '../../lib/navigation/settingsMenu'
import { type ShellDialog, ShellDialogsContext } from '../../lib/navigation/shellDialogs'
import { PairsProvider } from '../../lib/pairs'
import { useHeartbeat } from '../../lib/people/heartbeat'
import { markOnboarded, onboarded, type Preferences } from '../../lib/preferences/theme'
import { track } from '../../lib/reports/analytics'
import { useSession } from '../../lib/session'
import { fetchWorkScreens, Setup } from '../screens'
import { Sidebar } from '../sidebar/Sidebar'
import type { TeamChoice } from '../sidebar/TeamSwitcher'
import { MainView } from './MainView'
import { OpenDialog } from './OpenDialog'
import { OpenDrawer } from './OpenDrawer'
import { SettingsOverlay } from './SettingsOverlay'
import { Signals } from './Signals'
import { useDesktopPair } from './useDesktopPair'
import { useInboxOptionsState } from './useInboxOptionsState'
import { useOpenLink } from './useOpenLink'
import './shell.css'

const OPENED_EVENTS: { [Name in Route['name']]?: EventName } = {
  inbox: 'inbox_opened',
  terminal: 'terminal_opened',
  space: 'space_opened',
}

type ShellProps = TeamChoice & { prefs: Preferences }

/** The window's home for one open team. Nothing of it outlasts a switch of team. */
export function Shell(props: ShellProps) {
  return (
    <CallProvider>
      <PairsProvider>
        <ShellView {...props} />
      </PairsProvider>
    </CallProvider>
  )
}

function ShellView({ prefs, ...teamChoice }: ShellProps) {
  const { teamId, team, me } = useSession()
  const [place, move] = useState(START_PLACE)
  const [isInSetup, setInSetup] = useState(() => !onboarded())
  const [nav] = useState(() => createNav(move, () => setInSetup(true)))
  const [dialog, setDialog] = useState<ShellDialog>()
  const dialogs = useMemo(() => ({ dialog, setDialog }), [dialog])
  const inboxOptions = useInboxOptionsState()
  const { route, view, drawer } = place

  useHeartbeat()
  useEffect(fetchWorkScreens, [])
  const pairSource = useDesktopPair(teamChoice.teams)
  useOpenLink(nav, teamId)
  useSettingsMenu(useCallback(() => nav.go(SETTINGS_ROUTE), [nav]))
  useEffect(() => {
    const event = OPENED_EVENTS[route.name]
    if (event) track(event)
  }, [route])

  function endSetup() {
    markOnboarded()
    setInSetup(false)
    nav.go(INBOX_ROUTE)
  }

  return (
    <NavContext value={nav}>
      <PlaceContext value={place}>
        <InboxOptionsContext value={inboxOptions}>
          <ShellDialogsContext value={dialogs}>
            <div className="window">
              <Sidebar {...teamChoice} />
              <main className="main">
                <Covered value={route.name === 'settings'}>
                  <MainView view={view} />
                </Covered>
                {drawer && <OpenDrawer drawer={drawer} />}
              </main>
            </div>
            {isInSetup && (
              <ViewBoundary failure={() => null}>
                <Setup me={me.name} team={team.name} pair={pairSource} onDone={endSetup} />
              </ViewBoundary>
            )}
            {route.name === 'settings' && !isInSetup && (
              <PairContext value={pairSource}>
                <SettingsOverlay section={route.section} prefs={prefs} onClose={() => nav.go(view)} />
              </PairContext>
            )}
            {dialog && <OpenDialog key={dialog.name} dialog={dialog} />}
            <Signals key={teamId} sounds={prefs.sounds} notifications={prefs.notifications} />
          </ShellDialogsContext>
        </InboxOptionsContext>
      </PlaceContext>
    </NavContext>
  )
}
