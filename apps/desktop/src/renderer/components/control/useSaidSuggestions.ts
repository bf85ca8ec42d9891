import { useEffect } from 'react'
import { clip } from '../../../shared/notifySpec'
import type { MemberId } from '../../lib/room/records'
import { announceNews, isFirstHeard } from '../../lib/signals/announce'

interface Waiting {
  suggestionId: string
  from: { memberId: MemberId; name: string }
  text: string
}

/** Says those that `me` can send now. The rail opens by itself for them, which tells only people who see it. */
export function useSaidSuggestions(waiting: readonly Waiting[], me: MemberId): void {
  useEffect(() => {
    // Whoever takes control may find their own.
    const news = waiting.filter(({ suggestionId, from }) => from.memberId !== me && isFirstHeard(suggestionId))
    announceNews(
      news.map(({ from, text }) => `${from.name} suggests: ${clip(text)}`),
      'suggestion',
    )
  }, [waiting, me])
}
