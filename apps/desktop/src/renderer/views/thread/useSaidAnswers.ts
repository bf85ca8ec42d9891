import { plainWords } from '@varlo/backend/lib/plainWords'
import { useEffect, useState } from 'react'
import { saidLine } from '../../lib/chat/useSaidArrivals'
import type { ShownThreadItem } from '../../lib/room/records'
import { announceNews } from '../../lib/signals/announce'
import { AnswerNews } from './answerNews'

/** Says each of the agent's answers once, when it is finished. */
export function useSaidAnswers(items: readonly ShownThreadItem[], harness: string): void {
  const [news] = useState(() => new AnswerNews(Date.now()))
  useEffect(() => {
    const answers = news.take(items, Date.now())
    announceNews(
      answers.map(({ text = '' }) => saidLine(harness, plainWords(text))),
      'message',
    )
  }, [items, harness, news])
}
