import { Drawer as DrawerFrame } from '../../components/Drawer'
import { ViewBoundary } from '../../components/ViewBoundary'
import { useNav } from '../../lib/navigation/nav'
import { type Drawer, INBOX_ROUTE } from '../../lib/navigation/routes'
import { DRAWERS } from '../screens'
import { Screen } from './Screen'

export function OpenDrawer({ drawer }: { drawer: Drawer }) {
  const nav = useNav()
  const [label, id] = drawer.name === 'task' ? ['Task', drawer.taskId] : ['Run', drawer.runId]
  return (
    <DrawerFrame label={label} onClose={nav.closeDrawer}>
      <ViewBoundary key={id} onLeave={() => nav.go(INBOX_ROUTE)}>
        <Screen table={DRAWERS} shown={drawer} onClose={nav.closeDrawer} />
      </ViewBoundary>
    </DrawerFrame>
  )
}
