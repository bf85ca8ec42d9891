/*
 * Checks with fake timers that the wait for an untold turn ends by elapsed time, not by the wall
 * clock.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { Turns } from './turns'

it('a message that began no turn holds up the next one only for a while, also when the clock is set back', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // No thread is known here, so its standing never changes and only the timer can release the
  // wait.
  const turns = new Turns({ synced: true, closed: false }, { threads: new Map() })
  await turns.begin('thread', async () => {})
  const onEnd = vi.fn()
  void turns.end('thread').then(onEnd)
  vi.setSystemTime(Date.now() - 60_000)
  await vi.advanceTimersByTimeAsync(9000)
  expect(onEnd).not.toHaveBeenCalled()
  // Together with the 9 s before, this reaches the 10 s limit.
  await vi.advanceTimersByTimeAsync(1000)
  expect(onEnd).toHaveBeenCalled()
})
