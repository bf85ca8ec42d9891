// @vitest-environment jsdom
import { renderHook } from '@testing-library/react'
import type { Id } from '@varlo/backend/dataModel'
import { expect, it, onTestFinished, vi } from 'vitest'
import { useTypingPing } from './useTypingPing'

const send = vi.hoisted(() => vi.fn((_note: { stop?: true }) => Promise.reject(new Error('Refused.'))))
vi.mock('../../lib/session', () => ({ useZozuMutation: () => send }))

it('tells the room every three seconds of typing, once that the box is empty, and at once after a post', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const ping = renderHook(() => useTypingPing('channel' as Id<'channels'>)).result.current
  for (const text of ['', 'a', 'ab', 'abc', 'abcd', 'abcde', ' ', '', 'a']) {
    ping(text)
    vi.advanceTimersByTime(1000)
  }
  ping('next', true)
  expect(send.mock.calls.map(([{ stop }]) => (stop ? 'stop' : 'typing'))).toEqual([
    'typing',
    'typing',
    'stop',
    'typing',
    'typing',
  ])
})
