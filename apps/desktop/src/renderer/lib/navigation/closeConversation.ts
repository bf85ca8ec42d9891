import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useAct } from '../session'
import { useNav } from './nav'
import { INBOX_ROUTE } from './routes'

/** Takes a direct message out of the sidebar until something new is posted there. */
export function useCloseConversation(): (channelId: Id<'channels'>, isOpen: boolean) => Promise<unknown> {
  const nav = useNav()
  const close = useAct(api.channels.close)
  return (channelId, isOpen) => {
    // First, since a view reopens the closed conversation that it shows.
    if (isOpen) nav.go(INBOX_ROUTE)
    return close({ channelId })
  }
}
