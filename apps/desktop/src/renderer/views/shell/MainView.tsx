import { memo } from 'react'
import { ViewBoundary } from '../../components/ViewBoundary'
import { restFocusOn } from '../../lib/navigation/keepFocus'
import { useNav } from '../../lib/navigation/nav'
import { INBOX_ROUTE, routeKey, type ViewRoute } from '../../lib/navigation/routes'
import { markView } from '../../lib/navigation/shownView'
import { VIEWS } from '../screens'
import { Screen } from './Screen'

export const MainView = memo(function MainView({ view }: { view: ViewRoute }) {
  const nav = useNav()
  return (
    <div className="main-view" ref={takeFirstFocus} {...markView(view)}>
      <ViewBoundary key={routeKey(view)} onLeave={() => nav.go(INBOX_ROUTE)}>
        <Screen table={VIEWS} shown={view} />
      </ViewBoundary>
    </div>
  )
})

// Nobody has pressed a key yet, so there is nothing to point out.
function takeFirstFocus(view: HTMLElement | null): void {
  if (view && document.activeElement === document.body) restFocusOn(view, { focusVisible: false })
}
