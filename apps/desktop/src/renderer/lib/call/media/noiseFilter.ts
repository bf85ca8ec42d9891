import type { KrispNoiseFilterProcessor } from '@livekit/krisp-noise-filter'
import type { LocalAudioTrack } from 'livekit-client'
import { errorFields, log } from '../../reports/log'
import { captureOf } from './switchDevice'
import { VOICE_PROCESSING } from './trackSettings'

// The filter is licensed for these servers, and asks them before it runs.
const LIVEKIT_CLOUD_DOMAIN = 'livekit.cloud'
const KRISP_STEP_MS = 15_000

export interface KrispState {
  state: 'off' | 'starting' | 'on' | 'failed'
  why: string
}

export const NOT_IN_A_CALL: KrispState = { state: 'off', why: 'not in a call' }

/** Never fails: a filter that doesn't turn on is taken off again, and the browser's own processing put back. */
export async function enableKrisp(
  url: string,
  mic: LocalAudioTrack,
  report: (state: KrispState) => void,
): Promise<void> {
  const off = (level: 'info' | 'warn', why: string) => {
    report({ state: 'off', why })
    log[level]('krisp', 'off', { why })
  }
  if (!URL.canParse(url) || !new URL(url).hostname.endsWith(`.${LIVEKIT_CLOUD_DOMAIN}`))
    return off('info', 'not LiveKit Cloud')
  report({ state: 'starting', why: '' })
  log.info('krisp', 'starting')
  let filter: KrispNoiseFilterProcessor | undefined
  try {
    const { isKrispNoiseFilterSupported, KrispNoiseFilter } = await import('@livekit/krisp-noise-filter')
    if (!isKrispNoiseFilterSupported()) return off('warn', 'not supported here')
    filter = KrispNoiseFilter()
    await attach(mic, filter)
    await within(filter.setEnabled(true), KRISP_STEP_MS, 'setEnabled')
    if (filter.isEnabled()) {
      report({ state: 'on', why: '' })
      filter.processedTrack?.dispatchEvent(new Event('enable-lk-krisp-noise-filter'))
      return log.info('krisp', 'on', { told: mic.enhancedNoiseCancellation })
    }
    off('warn', "didn't turn on")
  } catch (error) {
    const fields = errorFields(error)
    report({ state: 'failed', why: fields.type })
    log.warn('krisp', "failed; putting the browser's noise suppression back", fields)
  }
  await undoKrisp(mic, filter)
}

/** Twice a step's time: it includes the set-up, and may wait behind a device switch. */
async function attach(mic: LocalAudioTrack, filter: KrispNoiseFilterProcessor): Promise<void> {
  const { processor, giveUp } = limitInit(filter)
  const attaching = mic.setProcessor(processor)
  try {
    await within(attaching, 2 * KRISP_STEP_MS, 'setProcessor')
  } catch (error) {
    giveUp()
    const takeOffIfLate = async () => {
      if (mic.getProcessor() !== processor) return
      log.warn('krisp', 'attached after it was given up on; taking it off')
      await undoKrisp(mic, filter)
    }
    attaching.then(takeOffIfLate, () => {})
    throw error
  }
}

/** The library holds the track's lock during a set-up: one that never ends would stop every later device switch. */
function limitInit(filter: KrispNoiseFilterProcessor) {
  let isGivenUp = false
  const init: typeof filter.init = async (options) => {
    if (isGivenUp) throw timeout('Krisp: setup was given up on')
    await within(filter.init(options), KRISP_STEP_MS, 'init')
  }
  const processor = new Proxy(filter, {
    get(_filter, name) {
      const member: unknown = name === 'init' ? init : Reflect.get(filter, name)
      // Its private fields are found only on itself.
      return typeof member === 'function' ? member.bind(filter) : member
    },
  })
  const giveUp = () => {
    isGivenUp = true
  }
  return { processor, giveUp }
}

async function undoKrisp(mic: LocalAudioTrack, filter: KrispNoiseFilterProcessor | undefined): Promise<void> {
  if (mic.getProcessor()) {
    await within(mic.stopProcessor(), KRISP_STEP_MS, 'stopProcessor').catch(() =>
      log.warn('krisp', "couldn't take it off the track"),
    )
  }
  // Also one that the track never took: it may have changed the capture before it failed.
  if (filter) await within(filter.destroy(), KRISP_STEP_MS, 'destroy').catch(() => {})
  try {
    await within(captureOf(mic).applyConstraints(VOICE_PROCESSING), KRISP_STEP_MS, 'restore')
    log.info('krisp', 'browser noise suppression restored')
  } catch (error) {
    log.warn('krisp', "couldn't restore the browser's noise suppression", errorFields(error))
  }
}

function within<Result>(operation: Promise<Result>, ms: number, step: string): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(timeout(`Krisp: ${step} didn't finish within ${ms / 1000} seconds`)), ms)
    operation.finally(() => clearTimeout(timer)).then(resolve, reject)
  })
}

function timeout(message: string): Error {
  return Object.assign(new Error(message), { name: 'KrispTimeout' })
}
