import { api } from '@varlo/backend/api'
import { useState } from 'react'
import type { Channel, MessageId, UnreadThread } from '../../../lib/room/records'
import { useSoftZozuQueries } from '../../../lib/session'
import { mergeThreadPages } from './threadPages'

const THREADS_PER_PAGE = 10

export interface UnreadThreads {
  /** As the room lists them. */
  all: UnreadThread[]
  /** Less those that were seen to their end. */
  listed: UnreadThread[]
  /** Less the open one too. */
  waiting: UnreadThread[]
  complete: boolean
}

/** A further page is asked for only when the reader has dealt with all that are listed. */
export function useUnreadThreads(
  channel: Channel | undefined,
  threadSeen: ReadonlyMap<MessageId, number>,
  openId: MessageId | undefined,
): UnreadThreads {
  const readSeq = channel?.readSeq
  const [asked, setAsked] = useState({ readSeq, cursors: [] as string[] })
  const cursors = asked.readSeq === readSeq ? asked.cursors : []
  const requests = channel?.unread
    ? [null, ...cursors].map((cursor) => ({ channelId: channel.channelId, cursor, limit: THREADS_PER_PAGE }))
    : []
  const merged = mergeThreadPages(cursors, useSoftZozuQueries(api.messages.unreadThreads, requests))

  const listed = merged.threads.filter(
    ({ message }) => (threadSeen.get(message.messageId) ?? 0) < (message.lastReplySeq ?? Number.POSITIVE_INFINITY),
  )
  const waiting = listed.filter(({ message }) => message.messageId !== openId)
  const isReordered = merged.cursors.length < cursors.length
  if (merged.next !== undefined && (waiting.length === 0 || isReordered)) {
    setAsked({ readSeq, cursors: [...merged.cursors, merged.next] })
  }
  return { all: merged.threads, listed, waiting, complete: requests.length === 0 || merged.complete }
}
