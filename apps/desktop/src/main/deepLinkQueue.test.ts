import { expect, it, vi } from 'vitest'
import { DeepLinkQueue } from './deepLinkQueue'

const link = (index: number) => ({ kind: 'open' as const, path: ['team', `t${index}`] })

it('keeps the ten newest links, and one that comes twice in a row once', () => {
  const onArrive = vi.fn()
  const queue = new DeepLinkQueue(onArrive)
  for (const index of [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 10]) queue.push(link(index))
  expect(onArrive).toHaveBeenCalledTimes(11)
  expect(queue.take()).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10].map(link))

  queue.push(link(10))
  expect(queue.take()).toEqual([link(10)])
})
