import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useMemo } from 'react'
import { useZozuMutation } from '../../lib/session'

const PING_MS = 3000

/** Call the result with the box's text after every change. `wasEmpty`: a post may have ended the typing. */
export function useTypingPing(
  channelId: Id<'channels'>,
  replyTo?: Id<'messages'>,
): (text: string, wasEmpty?: boolean) => void {
  const send = useZozuMutation(api.channels.typing)
  return useMemo(() => {
    let sentAt = 0
    // That others miss a note is not worth a toast.
    const note = (stop?: true) => void send({ channelId, replyTo, stop }).catch(() => {})
    return (text, wasEmpty) => {
      if (wasEmpty) sentAt = 0
      if (text.trim() === '') {
        if (sentAt !== 0) note(true)
        sentAt = 0
      } else if (Date.now() - sentAt >= PING_MS) {
        sentAt = Date.now()
        note()
      }
    }
  }, [send, channelId, replyTo])
}
