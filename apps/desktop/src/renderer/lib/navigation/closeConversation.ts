import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useAct } from '../session'
import { useNav } from './nav'

/** Takes a direct message out of the sidebar until something new is posted there. */
export function useCloseConversation(): (channelId: Id<'channels'>) => Promise<unknown> {
  const nav = useNav()
  const close = useAct(api.channels.close)
  return (channelId) => {
    // First, since a view reopens the closed conversation that it shows.
    nav.leaveChannel(channelId)
    return close({ channelId })
  }
}
