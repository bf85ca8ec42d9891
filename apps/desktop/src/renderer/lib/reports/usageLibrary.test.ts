// @vitest-environment jsdom
import { expect, it, vi } from 'vitest'
import { startLibrary } from './usageLibrary'

// The library takes hold of it while it loads.
const send = vi.hoisted(() => {
  const failing = vi.fn(async (_address: string) => new Response('{}', { status: 500 }))
  globalThis.fetch = failing as typeof fetch
  return failing
})

vi.mock('../../../shared/buildSettings', () => ({
  POSTHOG_KEY: 'phc_key',
  POSTHOG_HOST: 'https://usage.example',
  POSTHOG_ASSETS_HOST: 'https://assets.example',
}))

const LONGER_THAN_A_RETRY_MS = 60_000

it('sends a failed event again, but not once sharing is off', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true })
  let isOn = true
  const library = startLibrary('0195ac70-2d0e-7cc3-98a5-6e1d6f6f5d5e', () => isOn)
  const sends = () => send.mock.calls.filter(([address]) => address.includes('/e/')).length

  library.capture('team_created', {}, {})
  // The library packs an event outside of these timers.
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(LONGER_THAN_A_RETRY_MS)
    expect(sends()).toBeGreaterThan(1)
  }, 60_000)

  // One waits for its next turn, and one is on its way.
  library.capture('team_joined', {}, {})
  isOn = false
  library.stopSending()
  const before = sends()
  await vi.advanceTimersByTimeAsync(10 * LONGER_THAN_A_RETRY_MS)
  expect(sends()).toBe(before)
})
