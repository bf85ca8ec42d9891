// @vitest-environment jsdom
import { cleanup, renderHook } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import type { ShownThreadItem as Item } from '../../lib/room/records'
import { openRegion } from '../../lib/signals/announce'
import { useSaidAnswers } from './useSaidAnswers'

afterEach(() => {
  cleanup()
  openRegion().replaceChildren()
})

const answer = (itemId: string, order: number, more: Partial<Item> = {}): Item => ({
  itemId,
  order,
  kind: 'message',
  role: 'assistant',
  text: itemId,
  ...more,
})
const step = (order: number): Item => ({ itemId: `step ${order}`, order, kind: 'tool' })

it.each<[string, Item[][], string[]]>([
  ['nothing of what was there when it opened', [[], [answer('Old', 1), step(2)]], []],
  ['nothing of an older page', [[step(8)], [step(8), answer('Older', 3)]], []],
  ['nothing of an older page that closes a gap', [[step(1)], [step(8)], [step(8), answer('Between', 3)]], []],
  ['what was half-way, once it is finished', [[answer('Ha', 1, { streaming: true })], [answer('Ha', 1)]], ['Ha']],
  ['what gets its words late', [[step(1)], [answer('Late', 2, { text: '' })], [answer('Late', 2)]], ['Late']],
  [
    'what is written anew, only the first time',
    [[step(1)], [answer('One', 2)], [answer('Two', 3), answer('One', 2, { text: 'Won' })]],
    ['One', 'Two'],
  ],
])('of a thread, says %s', (_what, looks, said) => {
  const { rerender } = renderHook(({ items }) => useSaidAnswers(items, 'Codex'), {
    initialProps: { items: looks[0] ?? [] },
  })
  for (const items of looks) rerender({ items })
  expect([...openRegion().children].map((line) => line.textContent)).toEqual(said.map((text) => `Codex: ${text}`))
})
