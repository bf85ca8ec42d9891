// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { ViewBoundary } from '../components/ViewBoundary'
import { onDemand } from './onDemand'

it('loads the page anew when trying again finds the script still gone', async () => {
  const reload = vi.fn()
  vi.stubGlobal('location', { reload })
  const View = onDemand(() => Promise.reject(new Error('Failed to fetch')))
  render(
    <ViewBoundary>
      <View />
    </ViewBoundary>,
  )
  const tryAgain = await screen.findByRole('button', { name: 'Try again' })
  expect(reload).not.toHaveBeenCalled()
  fireEvent.click(tryAgain)
  await expect.poll(() => reload.mock.calls.length).toBe(1)
})
