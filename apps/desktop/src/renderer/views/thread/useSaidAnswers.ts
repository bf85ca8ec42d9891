import { plainWords } from '@varlo/backend/lib/plainWords'
import { byOrder } from '@varlo/protocol/threadItems'
import { useEffect, useRef } from 'react'
import { saidLine } from '../../lib/chat/useSaidArrivals'
import type { ShownThreadItem } from '../../lib/room/records'
import { announceNews, isFirstHeard } from '../../lib/signals/announce'

/** Says each of the agent's answers once, when it is finished. `items` are all that is loaded, in any order. */
export function useSaidAnswers(items: readonly ShownThreadItem[], harness: string): void {
  const earliest = useRef(Infinity)
  useEffect(() => {
    if (items.length === 0) return
    const { current: earliestBefore } = earliest
    earliest.current = Math.min(...items.map(({ order }) => order))
    const news = items
      .filter(({ role, text, streaming }) => role === 'assistant' && text && !streaming)
      .filter(({ itemId }) => isFirstHeard(itemId))
      // Neither what was there when the thread opened, nor an older page.
      .filter(({ order }) => order >= earliestBefore)
    announceNews(
      news.sort(byOrder).map(({ text = '' }) => saidLine(harness, plainWords(text))),
      'message',
    )
  }, [items, harness])
}
