import { expect, it } from 'vitest'
import { ago, agoText, clock, DAY, days, formatTime, HOUR, initials, MINUTE, runLabel, timeLeft } from './format'

it.each([
  [clock(0, HOUR - 1), '59:59'],
  [clock(0, HOUR), '1:00:00'],
  [clock(5000, 0), '00:00'],
  [timeLeft(DAY, 0), '1 day left'],
  [timeLeft(DAY - 20 * MINUTE, 0), '24 hours left'],
  [timeLeft(20_000, 0), '1 min left'],
  [timeLeft(0, 0), 'expired'],
  [ago(0, 44_000), 'now'],
  [ago(0, 46_000), '1m'],
  [ago(0, HOUR - 20_000), '60m'],
  [ago(0, 36 * HOUR), '2d'],
  [agoText(HOUR, 0), 'just now'],
  [agoText(0, 2 * HOUR), '2h ago'],
  [days(0), 'not allowed'],
  [days(45 * MINUTE), '1 hour'],
  [days(36 * HOUR), '2 days'],
])('a time that reads "%s" should read "%s"', (shown, expected) => {
  expect(shown).toBe(expected)
})

it('a moment names its day only when that is not today', () => {
  const moment = new Date(2026, 2, 4, 23, 59).getTime()
  const today = formatTime(moment, moment - HOUR)
  expect(today).toContain('59')
  expect(formatTime(moment, moment + 2 * MINUTE)).toMatch(new RegExp(`4.*, ${today}$`))
})

it.each([
  [' ', '?'],
  ['maya', 'MA'],
  ['x', 'X'],
  ['  Ana  de Duarte ', 'AD'],
  ['Wen 🌊', 'W🌊'],
])('the initials of "%s" are "%s"', (name, expected) => {
  expect(initials(name)).toBe(expected)
})

it('a run is called after its agent before its harness', () => {
  expect(runLabel({ harness: 'codex' })).toBe('Codex')
  expect(runLabel({ harness: 'codex', given: { agent: { name: 'Scout' } } })).toBe('Scout')
})
