import { expect, it } from 'vitest'
import { wasAskedHere } from './roomProof'

const NOW = 1_800_000_000_000
const HOUR = 3_600_000

// The room has its port, 3210, for a minute.
it.each([
  ['now', `3210_a-b_${NOW}`, true],
  ['while the last host ended', `3210_a-b_${NOW - 5000}`, true],
  ['before the room had the port', `3210_a-b_${NOW - 60_001}`, false],
  ['at another port', `3211_a-b_${NOW}`, false],
  ['just before the clock was set back', `3210_a-b_${NOW + HOUR}`, false],
  ['by an earlier build', '3210_a-b', true],
  ['by an earlier build at another port', '3211_a-b', false],
  ['by the first build', 'a-b', true],
])('a question that was asked %s', (_when, challenge, isAnswered) => {
  expect(wasAskedHere(challenge, 3210, 60_000, NOW)).toBe(isAnswered)
})
