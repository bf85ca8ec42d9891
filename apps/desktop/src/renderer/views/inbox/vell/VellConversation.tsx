import { api } from '@varlo/backend/api'
import { memo, type SyntheticEvent, useEffect, useRef, useState } from 'react'
import { Button } from '../../../components/Button'
import { latestMessages } from '../../../lib/chat/latestMessages'
import { useReading } from '../../../lib/chat/reading'
import { useSaidMessages } from '../../../lib/chat/useSaidArrivals'
import type { ChannelId, Message, Vell } from '../../../lib/room/records'
import { useAct, useSession, useZozuQuery } from '../../../lib/session'
import { VellMessage } from './VellMessage'
import { isBy, lastOwnBefore, readableUpTo, repeatsStatus, unanswered } from './vellRules'
import './vell.css'

const SHOWN = 6
const SHOWN_ALL = 40

// Presses that say nothing of what the person has read.
const NOT_READING = '[role="dialog"], [role="alertdialog"], [data-overlay], .vell-earlier [aria-disabled="true"]'

interface VellConversationProps {
  vell: Vell
  /** Given the member's own words that a reply answers. */
  onMakeTask: (text: string) => void
}

/** The latest of the direct message between the member and their Vell. They write to it from the Inbox's box. */
export const VellConversation = memo(function VellConversation(props: VellConversationProps) {
  return <VellTimeline key={props.vell.channelId} {...props} />
})

function VellTimeline({ vell, onMakeTask }: VellConversationProps) {
  const { channelId } = vell
  const me = useSession().me.memberId
  const [wantsEarlier, setWantsEarlier] = useState(false)
  const all = useZozuQuery(latestMessages, wantsEarlier ? { channelId, limit: SHOWN_ALL } : 'skip')
  const few = useZozuQuery(latestMessages, all ? 'skip' : { channelId, limit: SHOWN })
  const loaded = all ?? few
  const messages = loaded ?? []
  const markRead = useMarkRead(channelId, messages)
  const waiting = unanswered(messages, me)
  const told = messages.filter((message) => !repeatsStatus(message, waiting))
  const status = wantsEarlier ? earlierStatus(all) : ''
  useSaidMessages(loaded && told)

  const list = useRef<HTMLOListElement>(null)
  const last = messages.at(-1)
  const ownLastId = last && isBy(last, me) ? last.messageId : undefined
  useEffect(() => {
    if (ownLastId) list.current?.lastElementChild?.scrollIntoView({ block: 'nearest' })
  }, [ownLastId])

  return (
    <div className="vell-place">
      <ol
        ref={list}
        className="vell-talk"
        aria-label={`Your conversation with ${vell.name}`}
        onPointerDown={markRead}
        onKeyDown={markRead}
      >
        {(wantsEarlier || messages.length >= SHOWN) && (
          <li className="vell-earlier">
            <Button small variant="quiet" aria-disabled={wantsEarlier} onClick={() => setWantsEarlier(true)}>
              {status || 'Show earlier messages'}
            </Button>
            <span className="unseen" role="status">
              {status}
            </span>
          </li>
        )}
        {told.map((message, position) => (
          <VellMessage
            key={message.messageId}
            message={message}
            vell={vell}
            isOwn={isBy(message, me)}
            isUnanswered={message === waiting}
            answers={lastOwnBefore(told, position, me)}
            onMakeTask={onMakeTask}
          />
        ))}
      </ol>
    </div>
  )
}

function earlierStatus(all: Message[] | undefined): string {
  if (!all) return 'Loading earlier messages…'
  return all.length > SHOWN ? 'Earlier messages loaded.' : 'No earlier messages.'
}

/** The Inbox is often open with nobody looking, so only a touch of the conversation counts as reading it. */
function useMarkRead(channelId: ChannelId, messages: Message[]) {
  const reading = useReading(channelId)
  const markRead = useAct(api.channels.markRead)
  const [underWay] = useState(() => new Set<string>())

  return async ({ target }: SyntheticEvent) => {
    if (!reading || (target instanceof Element && target.closest(NOT_READING))) return
    const upTo = readableUpTo(messages, reading)?.messageId
    const key = `${reading.readSeq}:${upTo}`
    if (!upTo || underWay.has(key)) return
    underWay.add(key)
    await markRead({ channelId, upTo })
    underWay.delete(key)
  }
}
