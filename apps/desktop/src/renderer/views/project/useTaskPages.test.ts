// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { useTaskPages } from './useTaskPages'

/**
 * Vitest lifts vi.mock above the imports, so the object that its factory reads has to be lifted
 * too.
 */
const page = vi.hoisted(() => ({ answer: {} as object }))
vi.mock('../../lib/session', () => ({ useZozuPaginatedQuery: () => page.answer }))

it('goes on loading while the room leaves out what is private to others', () => {
  // Moves the status on as a real query would; otherwise the hook would still look due for another
  // page.
  const loadMore = vi.fn(() => Object.assign(page.answer, { status: 'LoadingMore' }))
  const answer = (status: string, found: number) => {
    page.answer = { status, results: Array.from({ length: found }), isLoading: false, loadMore }
  }
  answer('CanLoadMore', 0)
  const { result, rerender } = renderHook(() => useTaskPages({ projectId: undefined, isMine: false }, 'open'))
  // Nothing visible yet but more behind it: the hook has asked again by itself and still reports
  // the first load.
  expect([result.current.status, loadMore.mock.calls.length]).toEqual(['LoadingFirstPage', 1])

  answer('CanLoadMore', 30)
  rerender()
  expect([result.current.status, loadMore.mock.calls.length]).toEqual(['CanLoadMore', 1])

  act(() => result.current.loadMore(25))
  expect(loadMore.mock.calls.length).toBe(2)
  answer('CanLoadMore', 31)
  rerender()
  // The press raised the goal to 30 + 25 = 55, so 31 is short and a third call follows.
  expect([result.current.status, loadMore.mock.calls.length]).toEqual(['LoadingMore', 3])
})
