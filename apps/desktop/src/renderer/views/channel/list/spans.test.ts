import { expect, it } from 'vitest'
import type { Message, MessageId } from '../../../lib/room/records'
import { firstSpans, followOn, messagesIn, olderSpan, type Span } from './spans'

/** Answers as the room does, from the numbers of the messages that there are. */
function answerFrom(seqs: number[]) {
  return ({ after, limit, ...span }: Span) => {
    const upTo = 'upTo' in span ? span.upTo : undefined
    const found =
      after === undefined
        ? seqs.filter((seq) => seq <= (upTo ?? 0)).slice(-limit)
        : seqs.filter((seq) => seq > after).slice(0, limit)
    const messages = found.map((seq) => ({ messageId: `m${seq}` as MessageId, seq })) as Message[]
    return { messages, firstSeq: found[0], lastSeq: found.at(-1) }
  }
}

function settled(spans: Span[], seqs: number[]): Span[] {
  const followed = followOn(spans, spans.map(answerFrom(seqs)), seqs.at(-1) ?? 0)
  return followed === spans ? spans : settled(followed, seqs)
}

it('shows each message once through a day of posts and deletions, in few spans, of which a post changes a small one', () => {
  let seqs = Array.from({ length: 180 }, (_, index) => index + 1)
  let spans = firstSpans(180)
  for (const _page of [1, 2]) {
    const older = olderSpan(spans, spans.map(answerFrom(seqs)), 50)
    if (older) spans = [older, ...spans]
  }
  let sent = 0
  for (let seq = 181; seq <= 1000; seq++) {
    seqs.push(seq)
    // Every few posts one from this page or the page before is deleted.
    if (seq % 7 === 0) seqs = seqs.filter((one) => one !== seq - (seq % 90))
    const before = spans.map(answerFrom(seqs))
    spans = settled(spans, seqs)
    for (const { lastSeq, messages } of before) if (lastSeq === seq) sent += messages.length
    const shown = messagesIn(spans.map(answerFrom(seqs))).map((message) => message.seq)
    expect(shown).toEqual(seqs.filter((one) => one >= (shown[0] ?? 0)))
  }
  expect(spans.length).toBeLessThan(40)
  expect(sent / 820).toBeLessThan(5)
})

it('catches up in a few steps after a night asleep', () => {
  const seqs = Array.from({ length: 900 }, (_, index) => index + 1)
  const spans = settled(firstSpans(100), seqs)
  expect(messagesIn(spans.map(answerFrom(seqs))).at(-1)?.seq).toBe(900)
  expect(spans.length).toBeLessThan(15)
})

it('keeps the order where a whole large page was deleted', () => {
  const all = Array.from({ length: 400 }, (_, index) => index + 1)
  let spans = firstSpans(400)
  for (const limit of [100, 50]) {
    const older = olderSpan(spans, spans.map(answerFrom(all)), limit)
    if (older) spans = [older, ...spans]
  }
  const left = all.filter((seq) => seq <= 250 || seq > 350)
  const shown = messagesIn(spans.map(answerFrom(left))).map(({ seq }) => seq)
  expect(shown).toEqual(left.filter((seq) => seq >= (shown[0] ?? 0)))
})
