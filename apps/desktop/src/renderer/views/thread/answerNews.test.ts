import { expect, it } from 'vitest'
import type { ShownThreadItem as Item } from '../../lib/room/records'
import { AnswerNews } from './answerNews'

const OPENED_AT = 100_000
const answer = (order: number, more: Partial<Item> = {}): Item => ({
  itemId: `i${order}`,
  order,
  kind: 'message',
  role: 'assistant',
  text: `Answer ${order}`,
  ...more,
})
const half = (text: string) => answer(1, { text, streaming: true, at: 40_000 })
const step = (order: number): Item => ({ itemId: `i${order}`, order, kind: 'tool' })

it.each<[string, Item[][], number[]]>([
  [
    'what was there when it opened, or is older',
    [
      [step(8), step(9)],
      [answer(3), step(8), step(9)],
    ],
    [],
  ],
  ['what was written before and comes only now', [[answer(1)], [answer(1), answer(2, { at: 40_000 })]], []],
  [
    'what the room had half of',
    [
      [half('It'), step(2)],
      [answer(1, { at: 40_000 }), step(2)],
    ],
    [],
  ],
  ['what is being written', [[half('It')], [half('It is')], [answer(1, { at: 40_000 })]], [1]],
  ['what is half-way for long', [[half('It')], [], [], [], [answer(1, { at: 40_000 })]], [1]],
  ['what ends after the next step began', [[step(1)], [answer(2, { streaming: true }), step(3)], [answer(2)]], [2]],
  ['what comes whole', [[step(1)], [answer(2)], [answer(2, { text: 'Mended' }), answer(3)]], [2, 3]],
])('of a thread that opens, %s is news once or never', (_what, looks, told) => {
  const news = new AnswerNews(OPENED_AT)
  const orders = looks.flatMap((items, index) => news.take(items, OPENED_AT + 1500 * index).map(({ order }) => order))
  expect(orders).toEqual(told)
})
