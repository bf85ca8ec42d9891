// @vitest-environment jsdom
import { fireEvent, render, within } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { ViewBoundary } from '../components/ViewBoundary'
import { onDemand } from './onDemand'

it('loads the page anew when trying again finds the script still gone', async () => {
  const reload = vi.fn()
  vi.stubGlobal('location', { reload })
  const View = onDemand(() => Promise.reject(new Error('Failed to fetch')))
  const draw = () => {
    const { container } = render(
      <ViewBoundary>
        <View />
      </ViewBoundary>,
    )
    return within(container).findByRole('button', { name: 'Try again' })
  }
  // In two places at once, it fails in both.
  const [tryAgain] = await Promise.all([draw(), draw()])
  expect(reload).not.toHaveBeenCalled()
  fireEvent.click(tryAgain)
  await expect.poll(() => reload.mock.calls.length).toBe(1)
})
