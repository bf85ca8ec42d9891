import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { QuitGuard } from './quitGuard'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function guardedWindow(isOpen = true) {
  const steps: unknown[] = []
  const guard: QuitGuard = new QuitGuard({
    window: { isOpen: () => isOpen, push: () => steps.push('asked'), destroy: () => steps.push('destroyed') },
    quit: () => steps.push(guard.beforeQuit() ? 'quit' : 'held'),
    log: (_message, fields) => fields && steps.push(fields.why),
  })
  return { guard, steps }
}

it.each<[string, (guard: QuitGuard) => void]>([
  ['the window is ready', (guard) => guard.ready()],
  ['quit again', (guard) => guard.beforeQuit()],
  ["the window didn't answer in time", () => vi.advanceTimersByTime(1)],
])('holds the first quit until: %s', (why, happen) => {
  const { guard, steps } = guardedWindow()
  guard.ready()
  expect(guard.beforeQuit()).toBe(false)
  vi.advanceTimersByTime(1999)
  expect(steps).toEqual(['asked'])

  happen(guard)
  guard.ready()
  vi.runAllTimers()
  expect(steps).toEqual(['asked', why, 'destroyed', 'quit'])
})

it.each([
  ['never holds up a computer that shuts down, but still tells the window', 60_000, true],
  ['asks the window again after a shutdown was called off', 5 * 60_000, false],
])('%s', (_what, sinceMs, goes) => {
  const { guard, steps } = guardedWindow()
  guard.systemEnds()
  vi.advanceTimersByTime(sinceMs)
  expect([guard.beforeQuit(), steps]).toEqual([goes, ['asked']])
})

it('lets a quit without a window go at once', () => {
  const { guard, steps } = guardedWindow(false)
  expect([guard.beforeQuit(), steps]).toEqual([true, []])
})
