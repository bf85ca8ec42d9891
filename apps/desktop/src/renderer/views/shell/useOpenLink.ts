import { api } from '@varlo/backend/api'
import { useEffect } from 'react'
import { clearOpen, useDeepLinks } from '../../lib/navigation/deepLinks'
import type { Nav } from '../../lib/navigation/nav'
import { NOTHING_TO_OPEN, resolveOpen } from '../../lib/navigation/openLinks'
import { useSoftZozuQuery, useToast } from '../../lib/session'

const NO_CHANNELS: never[] = []

/** Goes where a waiting link for this team points, once. */
export function useOpenLink(nav: Nav, teamId: string): void {
  const { open } = useDeepLinks()
  const path = open?.teamId === teamId ? open.path : undefined
  const channels = useSoftZozuQuery(api.channels.conversations, path?.[0] === 'channel' ? {} : 'skip', NO_CHANNELS)
  const { show } = useToast()

  useEffect(() => {
    const route = path && resolveOpen(path, channels)
    if (route === undefined) return
    clearOpen()
    if (route) nav.go(route)
    else show(NOTHING_TO_OPEN)
  }, [path, channels, nav, show])
}
