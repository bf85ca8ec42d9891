import type { ReactNode } from 'react'
import { Button } from '../../../components/Button'
import { useToday } from '../../../lib/react/useToday'
import type { Message, MessageId } from '../../../lib/room/records'
import { useSession } from '../../../lib/session'
import { counted, formatTime } from '../../../lib/words/format'
import { waitingThreadsText } from '../channelWords'
import { countUnread } from '../reading/unreadMark'
import type { UnreadThreads } from '../reading/useUnreadThreads'

interface UnreadAboveBarProps {
  messages: Message[]
  firstNewId: MessageId
  onJump: () => void
  onMarkRead: () => void
}

export function UnreadAboveBar({ messages, firstNewId, onJump, onMarkRead }: UnreadAboveBarProps) {
  const { me } = useSession()
  useToday()
  const first = messages.find(({ messageId }) => messageId === firstNewId)
  if (!first?.seq) return null
  const count = countUnread(messages, first.seq - 1, me.memberId)
  return (
    <Bar edge="top" text={`${counted(count, 'new message')} since ${formatTime(first.postedAt)}`}>
      <Button small variant="quiet" icon="chevron" className="channel-jump-up" onClick={onJump}>
        Jump
      </Button>
      <Button small variant="quiet" onClick={onMarkRead}>
        Mark as read
      </Button>
    </Bar>
  )
}

export function LatestBar({ unread, onJump, onMarkRead }: { unread: number; onJump(): void; onMarkRead(): void }) {
  return (
    <Bar edge="bottom" text={unread > 0 ? `${counted(unread, 'new message')} below` : 'Viewing older messages'}>
      {unread > 0 && (
        <Button small variant="quiet" onClick={onMarkRead}>
          Mark as read
        </Button>
      )}
      <Button small variant="quiet" icon="chevron-down" onClick={onJump}>
        Jump to latest
      </Button>
    </Bar>
  )
}

export function ThreadBar({ threads, onOpen }: { threads: UnreadThreads; onOpen: (parentId: MessageId) => void }) {
  const { waiting, complete } = threads
  const { me } = useSession()
  const [first] = waiting
  if (!first) return null
  return (
    <Bar edge="bottom" text={waitingThreadsText(first, waiting.length, complete, me.memberId)}>
      <Button small variant="quiet" icon="reply" onClick={() => onOpen(first.message.messageId)}>
        {waiting.length > 1 ? 'Open latest' : 'Open thread'}
      </Button>
    </Bar>
  )
}

/** It floats over the list, so that nothing moves when it comes and goes. */
function Bar({ edge, text, children }: { edge: 'top' | 'bottom'; text: string; children: ReactNode }) {
  return (
    <div className="channel-bar" data-edge={edge}>
      <span className="cut">{text}</span>
      {children}
    </div>
  )
}
