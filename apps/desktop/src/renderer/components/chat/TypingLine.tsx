import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { useEffect, useReducer, useState } from 'react'
import { noteArrivals, type SeenKeystrokes, typingState, typingText } from '../../lib/chat/typing'
import { useSoftZozuQuery } from '../../lib/session'
import { counted } from '../../lib/words/format'
import './TypingLine.css'

// Most answers come sooner, and leave nothing to say.
const ANSWER_SOON_MS = 1000

export { useTypingPing } from './useTypingPing'

interface TypingLineProps {
  channelId: Id<'channels'>
  /** The thread's first message; without it, the channel itself. */
  replyTo?: Id<'messages'>
  /** How many of the person's own messages the room hasn't taken yet, shown after a while in place of who is typing. */
  unsent: number
}

export function TypingLine({ channelId, replyTo, unsent }: TypingLineProps) {
  const typing = typingText(useTypists(channelId, replyTo))
  const isLate = useIsLate(unsent > 0)
  const text = isLate ? `${counted(unsent, 'message')} not sent yet` : typing && `${typing}…`
  return (
    <p className="typing-line cut" aria-live="polite">
      {text}
    </p>
  )
}

function useIsLate(isWaiting: boolean): boolean {
  const [isLate, setLate] = useState(false)
  useEffect(() => {
    if (!isWaiting) return
    const timer = setTimeout(() => setLate(true), ANSWER_SOON_MS)
    return () => {
      clearTimeout(timer)
      setLate(false)
    }
  }, [isWaiting])
  return isWaiting && isLate
}

function useTypists(channelId: Id<'channels'>, replyTo: Id<'messages'> | undefined) {
  const rows = useSoftZozuQuery(api.channels.whoIsTyping, { channelId }) ?? []
  const [seen] = useState<SeenKeystrokes>(() => new Map())
  const [drawings, drawAgain] = useReducer((count: number) => count + 1, 0)
  const now = Date.now()
  noteArrivals(seen, rows, now)
  const { typists, changesAt } = typingState(seen, rows, replyTo, now)

  // Also after each drawing that it caused: a timer may fire a moment early.
  useEffect(() => {
    if (changesAt === undefined) return
    const timer = setTimeout(drawAgain, changesAt - Date.now())
    return () => clearTimeout(timer)
  }, [changesAt, drawings])

  return typists
}
