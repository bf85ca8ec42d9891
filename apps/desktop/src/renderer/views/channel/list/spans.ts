import type { Message, MessageId } from '../../../lib/room/records'

/** Messages to watch together: the newest through one number, or the first after one. */
export type Span = { upTo: number; after?: undefined; limit: number } | { after: number; limit: number }

interface Answer {
  messages: Message[]
  firstSeq?: number
  lastSeq?: number
}

export const PAGE = 50
// Each post sends its whole span again, so new ones come in small spans, which are joined once there are many.
const FEW = 4
const MOST_SMALL = 12
const MOST = 100

/** Where a channel opens: at its newest messages, and with an eye on what comes after them. */
export function firstSpans(newestSeq: number): Span[] {
  return [
    { upTo: newestSeq, limit: PAGE },
    { after: newestSeq, limit: FEW },
  ]
}

/** The span of the page before the first one, once that has come and unless it was the last. */
export function olderSpan(spans: Span[], answers: (Answer | undefined)[], limit: number): Span | undefined {
  const [first, answer] = [spans[0], answers[0]]
  if (!first || !answer?.firstSeq || !isFull(first, answer)) return undefined
  // A smaller one would show in the wrong order once the first, where much was deleted, reaches back past it.
  return { upTo: answer.firstSeq - 1, limit: Math.max(limit, first.limit) }
}

/** The spans to watch after these answers, oldest first. The same array when nothing is to change. */
export function followOn(spans: Span[], answers: (Answer | undefined)[], newestSeq: number): Span[] {
  const [last, answer] = [spans.at(-1), answers.at(-1)]
  if (last && answer?.lastSeq && isFull(last, answer)) {
    // After a night asleep there may be hundreds.
    const missed = Math.min(newestSeq - answer.lastSeq, MOST)
    return [...spans, { after: answer.lastSeq, limit: Math.max(missed, FEW) }]
  }
  const small = spans.flatMap(({ after, limit }, index) =>
    after !== undefined && limit === FEW && index < spans.length - 1 ? [index] : [],
  )
  const [place = 0] = small
  const after = spans[place]?.after
  if (after === undefined || small.length < MOST_SMALL || small.some((index) => !answers[index])) return spans
  const joined = answers[place - 1]
  if (spans[place - 1]?.after !== after) {
    const { length } = messagesIn(small.map((index) => answers[index]))
    return spans.toSpliced(place, 0, { after, limit: Math.max(length, FEW + 1) })
  }
  const isJoined = (index: number) => small.includes(index) && (answers[index]?.lastSeq ?? 0) <= (joined?.lastSeq ?? 0)
  return joined ? spans.filter((_span, index) => !isJoined(index)) : spans
}

/** Where something was deleted, a span reaches into the next one. */
export function messagesIn(answers: (Answer | undefined)[]): Message[] {
  const messages = new Map<MessageId, Message>()
  for (const answer of answers) for (const message of answer?.messages ?? []) messages.set(message.messageId, message)
  return [...messages.values()]
}

export function isFull({ limit }: Span, { messages }: Answer): boolean {
  return messages.length >= limit
}
