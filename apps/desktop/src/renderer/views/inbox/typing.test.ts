import { expect, it } from 'vitest'
import { AT_ROWS, readKey, type Typing, WRITING } from './typing'

const KEYS: Partial<Record<string, string>> = { '⏎': 'Enter', '´': 'Dead' }

/** Types until a word has begun, whose rest the box gets by itself. */
function type(signs: string, pauseMs: number, start: Typing, fitting: string) {
  let [typing, keys, now] = [start, '', 5000]
  for (const [index, sign] of [...signs].entries()) {
    const read = readKey(KEYS[sign] ?? sign, now, typing, fitting)
    if (read.meaning === 'word') return [keys, read.before + signs.slice(index)]
    if (read.meaning === 'key') keys += sign
    typing = read.typing
    now += pauseMs
  }
  return [keys, '']
}

// The marked row waits for an approval, and can be handed off.
it.each([
  ['Check the yard', WRITING, 300, '', 'Check the yard'],
  ['Ask Ben', WRITING, 300, '', 'Ask Ben'],
  ['Keep it', WRITING, 300, 'K', 'Keep it'],
  ['Jazz', WRITING, 300, 'Ja', 'Jazz'],
  ['k thanks', WRITING, 300, 'k', 'k thanks'],
  ['ja⏎', WRITING, 300, 'ja', 'ja⏎'],
  ['jjkah', WRITING, 300, 'jjkah', ''],
  ['jz h', WRITING, 800, 'jh', ''],
  ['j⏎', WRITING, 30, 'j⏎', ''],
  ['⏎', WRITING, 30, '⏎', ''],
  ['zhsa', AT_ROWS, 30, 'ha', ''],
  ['Ask Ben', AT_ROWS, 300, 'Ak', 'Ask Ben'],
  ['Tell Ben', AT_ROWS, 300, '', 'Tell Ben'],
  // The browser puts an accent together with its letter, of which the key tells nothing.
  ['´Angel', WRITING, 300, '', 'Angel'],
  ['J´a', WRITING, 300, 'J', 'Ja'],
  ['´h', AT_ROWS, 300, '', 'h'],
  ['k´h', AT_ROWS, 1500, 'kh', ''],
  ['´⏎', AT_ROWS, 300, '⏎', ''],
])('takes “%s” apart, from %j at one sign in %i ms', (signs, start, pauseMs, keys, written) => {
  expect(type(signs, pauseMs, start, 'ah')).toEqual([keys, written])
})

it('takes a J for a word only with more of it, also where no row is left', () => {
  expect(type('just so', 300, WRITING, '')).toEqual(['j', 'just so'])
  expect(type('jjz⏎', 800, WRITING, '')).toEqual(['jj⏎', ''])
  expect(type('ss', 300, AT_ROWS, '')).toEqual(['', ''])
})
