import { api } from '@varlo/backend/api'
import { usePaginatedQuery } from 'convex/react'
import { useEffect, useMemo } from 'react'
import { useCovered } from '../../lib/navigation/nav'
import { useIsHere } from '../../lib/people/isHere'
import type { Pair, PairMessage } from '../../lib/room/records'
import { useAccountAct } from '../../lib/session'

export const MESSAGES_PAGE = 50
const AUTO_UNREAD = 400

export interface LoadedMessages {
  /** Oldest first. Nothing while the first page loads. */
  messages: PairMessage[] | undefined
  older: 'loading' | 'more' | 'none'
  unreadAbove: boolean
  loadOlder(): void
}

/** Loads back to the first unread message, and marks the Pair read only once that is there. */
export function usePairMessages({ pairId, unread }: Pair): LoadedMessages {
  const { results, status, loadMore } = usePaginatedQuery(
    api.pairs.messagesPage,
    { pairId },
    { initialNumItems: MESSAGES_PAGE },
  )
  const markRead = useAccountAct(api.pairs.markRead)
  const isCovered = useCovered()
  const isHere = useIsHere()
  const isLoaded = status !== 'LoadingFirstPage'
  const messages = useMemo(() => (isLoaded ? results.toReversed() : undefined), [isLoaded, results])
  const older = status === 'LoadingMore' ? 'loading' : status === 'CanLoadMore' ? 'more' : 'none'

  const newest = results[0]?.seq
  const unreadAbove = older !== 'none' && results.length < unread

  const loadsByItself = unreadAbove && older === 'more' && results.length < AUTO_UNREAD
  useEffect(() => {
    if (loadsByItself) loadMore(MESSAGES_PAGE)
  }, [loadsByItself, loadMore])

  const isDue = isHere && !isCovered && !unreadAbove && unread > 0
  useEffect(() => {
    if (isDue && newest !== undefined) void markRead({ pairId, seq: newest })
  }, [isDue, markRead, pairId, newest])

  return { messages, older, unreadAbove, loadOlder: () => loadMore(MESSAGES_PAGE) }
}
