import type { Id } from '@varlo/backend/dataModel'
import { createContext, use, useMemo } from 'react'
import { useIsShown } from '../react/isShown'
import { atRoute, atRun, outOfChannel, type Place, type RunTarget, START_PLACE } from './place'
import type { Route } from './routes'

type Move = (step: (place: Place) => Place) => void

/** The only way in which a view moves the person. */
export interface Nav {
  /** What all the others do it through. */
  move: Move
  /** Also closes the drawer. */
  go(route: Route): void
  openTask(taskId: Id<'tasks'>): void
  openTerminal(terminalId: Id<'terminals'>): void
  openThread(runId: Id<'runs'>): void
  openSpace(spaceId: Id<'spaces'>): void
  /** Opens the run's task, else its terminal or Space, else the run's own drawer. */
  openRun(run: RunTarget): void
  closeDrawer(): void
  /** To the Inbox, if the person is still in that channel. */
  leaveChannel(channelId: Id<'channels'>): void
  /** Shows the first start's setup again. */
  runSetup(): void
}

export const NavContext = createContext<Nav | undefined>(undefined)
export const PlaceContext = createContext<Place>(START_PLACE)
export const Covered = createContext(false)

/**
 * The same object for the component's whole life. Once that is over it moves nobody: whoever closed a dialog before the
 * room answered is somewhere else by now.
 */
export function useNav(): Nav {
  const nav = use(NavContext)
  if (!nav) throw new Error('useNav outside the shell')
  const isShown = useIsShown()
  return useMemo(() => {
    const own = createNav((step) => isShown.current && nav.move(step), nav.runSetup)
    // The room takes a left channel's view away, with the button in it, before it answers.
    return { ...own, leaveChannel: nav.leaveChannel }
  }, [nav, isShown])
}

/** The route, the view behind it and the open drawer. Whoever reads it is drawn again at every move. */
export function usePlace(): Place {
  return use(PlaceContext)
}

/** True for a view that Settings lies over: it marks nothing read and takes no keys. */
export function useCovered(): boolean {
  return use(Covered)
}

export function createNav(move: Move, runSetup = () => {}): Nav {
  return {
    move,
    runSetup,
    go: (route) => move((place) => atRoute(place, route)),
    openTask: (taskId) => move((place) => atRun(place, { taskId })),
    openTerminal: (terminalId) => move((place) => atRoute(place, { name: 'terminal', terminalId })),
    openThread: (runId) => move((place) => atRoute(place, { name: 'thread', runId })),
    openSpace: (spaceId) => move((place) => atRoute(place, { name: 'space', spaceId })),
    openRun: (run) => move((place) => atRun(place, run)),
    closeDrawer: () => move(({ drawer: _closed, ...place }) => place),
    leaveChannel: (channelId) => move((place) => outOfChannel(place, channelId)),
  }
}
