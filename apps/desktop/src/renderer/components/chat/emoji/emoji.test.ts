// @vitest-environment jsdom
import { expect, it } from 'vitest'
import { pickerPlace } from './pickerPlace'
import { recentEmoji, rememberEmoji } from './recent'
import { emojiMatches } from './search'
import { ALL } from './table'

it.each([
  ['ship', '🚢 🚀 📦'],
  [' THUMBS do', '👎'],
  ['humbs', ''],
  [' 🦄 ', '🦄'],
  ['👩‍👩‍👧', '👩‍👩‍👧'],
  ['1️⃣', '1️⃣'],
  ['🦄🦄', ''],
  ['a🦄', ''],
])('finds for %j', (query, found) => {
  expect(emojiMatches(query).join(' ')).toBe(found)
})

it('keeps the last sixteen picks, each once, whatever was stored', () => {
  for (const [stored, read] of [
    ['{', []],
    ['{}', []],
    ['[1,"👍"]', ['👍']],
  ] as const) {
    localStorage.setItem('varlo.recentEmoji', stored)
    expect(recentEmoji()).toEqual(read)
  }
  const picked = ALL.slice(0, 17).map(([emoji]) => emoji)
  for (const emoji of [...picked, '🎉']) rememberEmoji(emoji)
  expect(recentEmoji()).toEqual([...new Set(['🎉', ...picked.slice(1).reverse()])])
})

it.each([
  ['above when only there it fits', 560, { right: 1000 }, { width: 304, maxHeight: 380, up: true }],
  ['below when it fits there', 366, { right: 240 }, { width: 224, maxHeight: 380, up: false }],
  [
    "below, shortened, when the column's top leaves less",
    560,
    { right: 1000, top: 400 },
    { width: 304, maxHeight: 196, up: false },
  ],
])('opens %s', (_where, top, column, place) => {
  expect(pickerPlace({ top, bottom: top + 32 }, { left: 0, ...column }, { width: 1200, height: 800 })).toEqual(place)
})
