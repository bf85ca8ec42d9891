import { setImmediate as settled } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import { type DrainResult, drainer } from './drain'

it('doubles its pause up to the cap while steps fail, and starts over after one that works', async () => {
  const results: (DrainResult | Error)[] = [...Array(5).fill('retry'), new Error('lost'), 'retry', 'more', 'retry']
  const pauses: number[] = []
  const step = async () => {
    const result = results.shift() ?? 'done'
    if (result instanceof Error) throw result
    return result
  }
  drainer(step, async (ms) => pauses.push(ms)).kick()
  await settled()
  expect(pauses).toEqual([1000, 2000, 4000, 8000, 16_000, 30_000, 30_000, 1000])
})

it('answers any number of kicks during a step with one more step, and none once stopped', async () => {
  const step = vi.fn(async (): Promise<DrainResult> => 'done')
  const { kick, stop } = drainer(step, async () => {})
  kick()
  kick()
  kick()
  await settled()
  expect(step).toHaveBeenCalledTimes(2)
  stop()
  kick()
  await settled()
  expect(step).toHaveBeenCalledTimes(2)
})
