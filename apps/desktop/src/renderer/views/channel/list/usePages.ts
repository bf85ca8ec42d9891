import { api } from '@varlo/backend/api'
import { useMemo, useState } from 'react'
import type { ChannelId, Message } from '../../../lib/room/records'
import { useZozuQueries } from '../../../lib/session'
import { firstSpans, followOn, isFull, messagesIn, olderSpan, PAGE, type Span } from './spans'

export interface Pages {
  /** Oldest first. */
  messages: Message[]
  paging: 'LoadingFirstPage' | 'CanLoadMore' | 'LoadingMore' | 'Exhausted'
  loadOlder(count?: number): void
}

/** The newest messages and the older pages asked for, all live. A post has only itself and a few before it sent. */
export function usePages(channelId: ChannelId, newestSeq: number | undefined): Pages {
  const [spans, setSpans] = useState<Span[]>([])
  const answers = useZozuQueries(
    api.messages.span,
    spans.map((span) => ({ channelId, ...span })),
  )
  const followed = spans.length > 0 ? followOn(spans, answers, newestSeq ?? 0) : spans
  if (followed !== spans) setSpans(followed)
  else if (spans.length === 0 && newestSeq !== undefined) setSpans(firstSpans(newestSeq))

  return {
    messages: useMemo(() => messagesIn(answers), [answers]),
    paging: pagingOf(spans, answers),
    loadOlder(count = PAGE) {
      const older = olderSpan(spans, answers, count)
      if (older) setSpans([older, ...spans])
    },
  }
}

function pagingOf([first]: Span[], answers: Parameters<typeof messagesIn>[0]): Pages['paging'] {
  const [oldest] = answers
  if (!first || !answers.some(Boolean)) return 'LoadingFirstPage'
  if (!oldest) return 'LoadingMore'
  return isFull(first, oldest) ? 'CanLoadMore' : 'Exhausted'
}
