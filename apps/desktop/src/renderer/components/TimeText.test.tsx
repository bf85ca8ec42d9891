// @vitest-environment jsdom
import { act, render } from '@testing-library/react'
import { afterAll, expect, it, vi } from 'vitest'
import { TimeText } from './TimeText'

// The fake timers replace `Date` too, so the system time set in a test is what `Date.now()` gives.
vi.useFakeTimers()
afterAll(() => vi.unstubAllEnvs())

it('says the day from midnight on', () => {
  vi.setSystemTime(new Date(2026, 2, 4, 23, 59))
  const { container } = render(<TimeText at={Date.now()} />)
  const time = container.textContent
  // From 23:59 on March 4 this leads to 00:01 on March 5, so the unchanged time must now follow
  // its day.
  act(() => vi.advanceTimersByTime(2 * 60_000))
  expect(container.textContent).toMatch(new RegExp(`4.*, ${time}$`))
})

// Kolkata is at UTC+5:30. Accra stays at UTC, so it agrees with London in December but not in
// July.
it.each([
  ['half an hour further', 'Asia/Kolkata', 'Jul 10, 5:30 PM'],
  ['with the same time today, but not on that day', 'Africa/Accra', 'Jul 10, 12:00 PM'],
])('says the time of the place where the computer is now, %s', (_how, place, expected) => {
  vi.setSystemTime('2026-12-29T08:00Z')
  vi.stubEnv('TZ', 'Europe/London')
  vi.advanceTimersByTime(60_000)
  const { container } = render(<TimeText at={Date.parse('2026-07-10T12:00Z')} />)
  // London has summer time in July, so 12:00 UTC reads 1:00 PM.
  expect(container.textContent).toBe('Jul 10, 1:00 PM')
  vi.stubEnv('TZ', place)
  act(() => vi.advanceTimersByTime(60_000))
  expect(container.textContent).toBe(expected)
})
