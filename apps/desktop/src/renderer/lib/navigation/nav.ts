import type { Id } from '@varlo/backend/dataModel'
import { createContext, use } from 'react'
import { atRoute, atRun, type Place, type RunTarget, START_PLACE } from './place'
import type { Route } from './routes'

/** The only way in which a view moves the person. It stays the same object for the shell's whole life. */
export interface Nav {
  /** Also closes the drawer. */
  go(route: Route): void
  openTask(taskId: Id<'tasks'>): void
  openTerminal(terminalId: Id<'terminals'>): void
  openThread(runId: Id<'runs'>): void
  openSpace(spaceId: Id<'spaces'>): void
  /** Opens the run's task, else its terminal or Space, else the run's own drawer. */
  openRun(run: RunTarget): void
  closeDrawer(): void
  /** Shows the first start's setup again. */
  runSetup(): void
}

export const NavContext = createContext<Nav | undefined>(undefined)
export const PlaceContext = createContext<Place>(START_PLACE)
export const Covered = createContext(false)

export function useNav(): Nav {
  const nav = use(NavContext)
  if (!nav) throw new Error('useNav outside the shell')
  return nav
}

/** The route, the view behind it and the open drawer. Whoever reads it is drawn again at every move. */
export function usePlace(): Place {
  return use(PlaceContext)
}

/** True for a view that Settings lies over: it marks nothing read and takes no keys. */
export function useCovered(): boolean {
  return use(Covered)
}

export function createNav(move: (step: (place: Place) => Place) => void, runSetup = () => {}): Nav {
  return {
    runSetup,
    go: (route) => move((place) => atRoute(place, route)),
    openTask: (taskId) => move((place) => atRun(place, { taskId })),
    openTerminal: (terminalId) => move((place) => atRoute(place, { name: 'terminal', terminalId })),
    openThread: (runId) => move((place) => atRoute(place, { name: 'thread', runId })),
    openSpace: (spaceId) => move((place) => atRoute(place, { name: 'space', spaceId })),
    openRun: (run) => move((place) => atRun(place, run)),
    closeDrawer: () => move(({ drawer: _closed, ...place }) => place),
  }
}
