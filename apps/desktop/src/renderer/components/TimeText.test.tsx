// @vitest-environment jsdom
import { act, render } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { TimeText } from './TimeText'

it('says the day from midnight on', () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 4, 23, 59) })
  const { container } = render(<TimeText at={Date.now()} />)
  const time = container.textContent
  act(() => vi.advanceTimersByTime(2 * 60_000))
  expect(container.textContent).toMatch(new RegExp(`4.*, ${time}$`))
})
