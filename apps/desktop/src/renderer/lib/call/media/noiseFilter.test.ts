import type { LocalAudioTrack } from 'livekit-client'
import { afterEach, expect, it, vi } from 'vitest'
import { enableKrisp, type KrispState } from './noiseFilter'

// The real filter runs only against LiveKit Cloud.
const filter = vi.hoisted(() => ({ init: vi.fn(), setEnabled: vi.fn(), isEnabled: vi.fn(), destroy: async () => {} }))
vi.mock('@livekit/krisp-noise-filter', () => ({
  isKrispNoiseFilterSupported: () => true,
  KrispNoiseFilter: () => filter,
}))

const CLOUD = 'wss://tidewater.livekit.cloud'
const [works, hangs] = [async () => {}, () => new Promise(() => {})]

afterEach(() => void vi.useRealTimers())

it.each([
  ['works', CLOUD, works, works, true, 'on ', 'filtered'],
  ['is not for this server', 'wss://notlivekit.cloud', works, works, true, 'off not LiveKit Cloud', 'untouched'],
  ['never finishes its set-up', CLOUD, hangs, works, true, 'failed KrispTimeout', 'restored'],
  ['never finishes turning on', CLOUD, works, hangs, true, 'failed KrispTimeout', 'restored'],
  ['stays off', CLOUD, works, works, false, "off didn't turn on", 'restored'],
])('a filter that %s', async (_what, url, init, setEnabled, isEnabled, state, outcome) => {
  await import('@livekit/krisp-noise-filter')
  vi.useFakeTimers()
  filter.init.mockImplementation(init)
  filter.setEnabled.mockImplementation(setEnabled)
  filter.isEnabled.mockReturnValue(isEnabled)
  let processor: unknown
  const applyConstraints = vi.fn(works)
  const mic = {
    async setProcessor(given: typeof filter) {
      await given.init()
      processor = given
    },
    getProcessor: () => processor,
    async stopProcessor() {
      processor = undefined
    },
    _mediaStreamTrack: { applyConstraints },
  }
  let last: KrispState | undefined
  const enabling = enableKrisp(url, mic as unknown as LocalAudioTrack, (reported) => {
    last = reported
  })
  await vi.dynamicImportSettled()
  await vi.advanceTimersByTimeAsync(15_000)
  await enabling
  expect(`${last?.state} ${last?.why}`).toBe(state)
  expect(processor ? 'filtered' : applyConstraints.mock.calls.length > 0 ? 'restored' : 'untouched').toBe(outcome)
})
