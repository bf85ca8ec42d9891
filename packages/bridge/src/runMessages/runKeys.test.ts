/*
 * Checks on a fake clock how long a run's key works, how many are kept and what gets hidden.
 * Lifetimes are written as steps, where a number lets that many hours pass.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { RunKeys } from './runKeys'

const HOUR_MS = 3_600_000
const WORKS = { threadId: 't' }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

// The hour counts from the later of the key's making and the end of work, and 12 hours is the
// limit even during work. A second `stop` in a row doesn't restart the hour.
it.each([
  ['key 0.9', WORKS],
  ['key 1', 'expired'],
  ['work key 11.9', WORKS],
  ['work key 12', 'expired'],
  ['work key 5 stop 0.9', WORKS],
  ['work key stop 0.5 stop 0.5', 'expired'],
  ['work stop 2 key 0.9', WORKS],
  ['key 1 work', 'expired'],
  ['key forget', 'unknown'],
])('judges a key after the steps and hours "%s"', (steps, expected) => {
  const keys = new RunKeys()
  let key = ''
  for (const step of steps.split(' ')) {
    if (step === 'key') key = keys.make('t')
    else if (step === 'forget') keys.forget('t')
    else if (step === 'work' || step === 'stop') keys.threadWorks('t', step === 'work')
    else vi.advanceTimersByTime(Number(step) * HOUR_MS)
  }
  // The first check drops an expired key, so the second no longer knows it.
  expect([keys.check(key), keys.check(key)]).toEqual([expected, expected === WORKS ? WORKS : 'unknown'])
})

// `String` gives each key its own thread, which keeps the limit of 8 out of the second case.
it.each([
  ['a thread', 8, () => 't'],
  ['the bridge', 256, String],
])('keeps the newest keys of %s, %d at most', (_whose, most, threadOf) => {
  const keys = new RunKeys()
  const made = Array.from({ length: most + 1 }, (_, index) => keys.make(threadOf(index)))
  expect(made.filter((key) => keys.check(key) !== 'unknown')).toEqual(made.slice(1))
})

it("hides what is shaped like a key, and a held key's secret part", () => {
  const keys = new RunKeys()
  const dropped = keys.make('t').slice(4)
  expect(keys.hide(dropped)).toBe('[hidden]')
  keys.drop(`vrt_${dropped}`)
  const key = keys.make('t')
  // Seven characters after the prefix are one too few for a key, and a dropped secret is no longer
  // looked for.
  const plain = { texts: ['vrt_1234567', dropped] }
  expect(keys.hideIn(plain)).toBe(plain)
  expect(keys.hideIn({ [key]: ['avrt_12345678.', `a${key.slice(4)}b`] })).toEqual({
    'vrt_[hidden]': ['avrt_[hidden].', 'a[hidden]b'],
  })
})
