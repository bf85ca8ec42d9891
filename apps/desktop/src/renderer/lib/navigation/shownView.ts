import { routeKey, type ViewRoute } from './routes'

/** The attributes of the element that holds the main area's view. */
export function markView(view: ViewRoute) {
  return { 'data-view': routeKey(view) }
}

/** What the main area shows by now, for those who were drawn before. */
export function shownView(): { element: HTMLElement | null; route: string | undefined } {
  const element = document.querySelector<HTMLElement>('[data-view]')
  return { element, route: element?.dataset.view }
}
