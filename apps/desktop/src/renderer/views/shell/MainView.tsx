import { api } from '@varlo/backend/api'
import { memo, useEffect } from 'react'
import { ViewBoundary } from '../../components/ViewBoundary'
import { useCovered, useNav } from '../../lib/nav'
import { INBOX_ROUTE, routeKey, type ViewRoute } from '../../lib/routes'
import { useZozuQuery } from '../../lib/session'
import { onDemand } from '../onDemand'
import { VIEWS } from '../screens'
import { Screen } from './Screen'

const Members = onDemand(async () => (await import('../settings/Members')).Members)

export const MainView = memo(function MainView({ view }: { view: ViewRoute }) {
  const nav = useNav()
  return (
    <div className="main-view">
      <ViewBoundary key={routeKey(view)} onLeave={() => nav.go(INBOX_ROUTE)}>
        {VIEWS[view.name] ? <Screen table={VIEWS} shown={view} /> : VIEWS.channel ? <ToFirstChannel /> : <Members />}
      </ViewBoundary>
    </div>
  )
})

function ToFirstChannel() {
  const nav = useNav()
  const isCovered = useCovered()
  const channelId = useZozuQuery(api.channels.list, {})?.[0]?.channelId
  useEffect(() => {
    if (channelId && !isCovered) nav.go({ name: 'channel', channelId })
  }, [channelId, isCovered, nav])
  return null
}
