import { api } from '@varlo/backend/api'
import { useEffect, useLayoutEffect, useReducer, useRef, useState } from 'react'
import type { ListPlace } from '../../../components/chat/list/listPlace'
import { useCovered } from '../../../lib/navigation/nav'
import { isHere, onReturn } from '../../../lib/people/isHere'
import { useSteadyHandler } from '../../../lib/react/useSteady'
import type { Channel, ChannelId, MessageId } from '../../../lib/room/records'
import { useAct } from '../../../lib/session'
import { isNotFound } from '../ChannelBoundary'
import type { OpenThread } from '../side/useSide'
import type { ShownMessages } from '../useShownMessages'
import { paneOf } from './paneOf'
import { newReadMemory, type ReadMark, readThrough } from './readThrough'
import { sendReadMark } from './sendReadMark'
import { reachesBackTo } from './unreadMark'
import { useMarkRead } from './useMarkRead'
import { type UnreadThreads, useUnreadThreads } from './useUnreadThreads'

const RETRY_MS = 3000
const SIGNS_OF_THE_READER = ['pointermove', 'wheel', 'keydown', 'focus']

/** Why nothing is marked: the reader marked it unread here, or elsewhere and isn't back at this window yet. */
type Hold = 'markedHere' | 'markedElsewhere' | undefined

interface Reading {
  channelId: ChannelId
  channel: Channel | undefined
  shown: ShownMessages
  place: ListPlace
  thread: OpenThread | undefined
  /** The shared browser fills the channel. */
  isHidden: boolean
}

export interface ReadMarks {
  threads: UnreadThreads
  /** For whenever something else may have come on screen. */
  maybeMarkRead(): void
  markAllRead(): void
  /** Also holds all marks back, until `endHold` or `markAllRead`. */
  markUnreadFrom(messageId: MessageId): void
  endHold(): void
}

/** Turns what the reader has had on screen into marks for the room. */
export function useReadMarks({ channelId, channel, shown, place, thread, isHidden }: Reading): ReadMarks {
  const [memory] = useState(newReadMemory<MessageId>)
  const [sentAsSeen] = useState(() => new Set<MessageId>())
  const [threadSeen, setThreadSeen] = useState<ReadonlyMap<MessageId, number>>(new Map())
  const [hold, setHold] = useState<Hold>()
  const retry = useRef<ReturnType<typeof setTimeout>>(undefined)
  const threads = useUnreadThreads(channel, threadSeen, thread?.parent.messageId)
  const isCovered = useCovered() || isHidden
  const markRead = useMarkRead(channelId)
  const markSeen = useAct(api.channels.markSeen)
  const markUnread = useAct(api.channels.markUnread)

  const maybeMarkRead = useSteadyHandler(() => {
    if (!channel || shown.isOpeningAtMessage || hold || isCovered || !isHere()) return
    const readSeq = Math.max(channel.readSeq, memory.marked)
    const rows = paneOf(place.element, shown.messages, readSeq)
    if (!rows) return
    const replyRows = thread?.replies && paneOf(thread.place.element, [thread.parent, ...thread.replies], readSeq)
    const { upTo, seen } = readThrough(memory, {
      readSeq,
      main: { rows, complete: !shown.hasNewer, reachesRead: !shown.hasOlder || reachesBackTo(shown.messages, readSeq) },
      replies: thread && replyRows && { rows: replyRows, parentId: thread.parent.messageId },
      threads: threads.all.map(({ message: { messageId, lastReplySeq }, firstNewSeq }) => ({
        parentId: messageId,
        lastReplySeq,
        firstNewSeq,
      })),
      threadsComplete: threads.complete,
    })
    if ([...memory.threadThrough].some(([id, seq]) => threadSeen.get(id) !== seq)) {
      setThreadSeen(new Map(memory.threadThrough))
    }
    if (upTo) void sendMark(upTo)
    sendSeen(seen)
  })

  async function sendMark(upTo: ReadMark<MessageId>) {
    const outcome = await sendReadMark(memory, upTo, () => markRead(upTo), isNotFound)
    if (outcome === 'sent') lookAgain()
    if (outcome === 'gone') maybeMarkRead()
    if (outcome !== 'failed') return
    clearTimeout(retry.current)
    retry.current = setTimeout(maybeMarkRead, RETRY_MS)
  }

  function sendSeen(seen: MessageId[]) {
    const messageIds = seen.filter((messageId) => !sentAsSeen.has(messageId))
    for (const messageId of messageIds) sentAsSeen.add(messageId)
    if (messageIds.length > 0) void markSeen({ channelId, messageIds })
  }

  const readSeq = channel?.readSeq
  const lastReadSeq = useRef(0)
  const [, lookAgain] = useReducer((looks: number) => looks + 1, 0)
  useLayoutEffect(() => {
    if (readSeq === undefined) return
    // The window may hear of its own mark only together with what takes it back.
    const hasFallen = readSeq < Math.max(lastReadSeq.current, memory.marked)
    lastReadSeq.current = readSeq
    if (!hasFallen || hold === 'markedHere') return
    // Or the room has older data back, in which later messages get the numbers of those that were seen.
    Object.assign(memory, newReadMemory())
    sentAsSeen.clear()
    setThreadSeen(new Map())
    setHold('markedElsewhere')
  })

  useEffect(() => {
    if (hold !== 'markedElsewhere') return
    const life = new AbortController()
    for (const name of SIGNS_OF_THE_READER)
      window.addEventListener(name, () => setHold(undefined), { signal: life.signal, capture: true })
    return () => life.abort()
  }, [hold])

  useEffect(() => onReturn(maybeMarkRead), [maybeMarkRead])

  return {
    threads,
    maybeMarkRead,
    markAllRead() {
      setHold(undefined)
      // After a failure the counts simply come back.
      if (channel?.unread) markRead().catch(() => {})
    },
    async markUnreadFrom(from) {
      setHold('markedHere')
      if (await markUnread({ channelId, from })) memory.marked = 0
      else setHold(undefined)
    },
    endHold: () => setHold(undefined),
  }
}
