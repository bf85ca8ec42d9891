/*
 * Keeps how the call's stage is laid out, and in which channels it is minimized, in two stores
 * that are filled from local storage when the module loads. Changes go through updateCallLayout
 * and setStageMinimized, which write storage and then the store that the hooks subscribe to.
 * Stored values are checked on the way in, so damaged ones fall back to defaults.
 */
import { isRecord } from '@varlo/protocol/isRecord'
import { useSyncExternalStore } from 'react'
import { localStore } from '../../preferences/storage'
import { readStoredJson } from '../../preferences/storedJson'
import { createStore } from '../../react/store'
import { moveTo, ordered } from './cameraOrder'
import { type FloatPlace, isFloat } from './floating'

const MINIMIZED_KEY = 'varlo.stageMinimized'
const LAYOUT_KEY = 'varlo.callLayout'

/** One for all channels. `pinned` and `popped` name joins, which don't outlast a call, so they aren't saved. */
export interface CallLayout {
  /** Of the cameras, by member. */
  order: string[]
  /** `screen:` and a join, or `camera:` and a member. */
  pinned: string | null
  /** The join whose screen floats over the conversation. */
  popped: string | null
  screen: FloatPlace | null
  /** Of the minimized stage, once it was dragged out of the column. */
  strip: FloatPlace | null
  pill: 'top' | 'bottom'
}

const DEFAULT: CallLayout = { order: [], pinned: null, popped: null, screen: null, strip: null, pill: 'top' }

const minimized = createStore<ReadonlySet<string>>(new Set(textsIn(readStoredJson(MINIMIZED_KEY))))
/**
 * readLayout uses DEFAULT while the module loads, so that constant has to be declared above this.
 */
const layout = createStore(readLayout(readStoredJson(LAYOUT_KEY)))

export const callLayout = layout.read

export function useCallLayout(): CallLayout {
  return useSyncExternalStore(layout.subscribe, layout.read)
}

export function updateCallLayout(change: Partial<CallLayout>): void {
  const next = { ...layout.read(), ...change }
  const { order, screen, strip, pill } = next
  // Leaves out `pinned` and `popped`, which live on in the store alone.
  localStore.write(LAYOUT_KEY, JSON.stringify({ order, screen, strip, pill }))
  layout.write(next)
}

export function useStageMinimized(channelId: string): boolean {
  return useSyncExternalStore(minimized.subscribe, () => minimized.read().has(channelId))
}

export function setStageMinimized(channelId: string, isMinimized: boolean): void {
  // Works on a copy, because readers may still hold the current set.
  const channelIds = new Set(minimized.read())
  if (channelIds.has(channelId) === isMinimized) return
  if (isMinimized) channelIds.add(channelId)
  else channelIds.delete(channelId)
  localStore.write(MINIMIZED_KEY, JSON.stringify([...channelIds]))
  minimized.write(channelIds)
}

export function useLayoutChanged(channelId: string): boolean {
  const { order, pinned, popped, screen, strip, pill } = useCallLayout()
  // The hook has to stay first: after another condition, `||` could skip it and change the order
  // of hooks between renders.
  return (
    useStageMinimized(channelId) || order.length > 0 || pill !== 'top' || Boolean(pinned ?? popped ?? screen ?? strip)
  )
}

/**
 * Minimizing is undone for this channel alone, but the layout is reset for all of them.
 */
export function resetCallLayout(channelId: string): void {
  setStageMinimized(channelId, false)
  updateCallLayout(DEFAULT)
}

export function moveCamera(shown: string[], id: string, step: -1 | 1): void {
  const { order } = layout.read()
  const index = ordered(shown, order).indexOf(id)
  // With a, b and c shown and nothing saved, moving b by 1 saves a, c, b. A step past either end
  // leaves the camera at that end, and an id that isn't shown changes nothing.
  if (index >= 0) updateCallLayout({ order: moveTo(shown, order, id, index + step) })
}

/** Mends what is stored field by field. */
export function readLayout(stored: unknown): CallLayout {
  const { order, screen, strip, pill } = isRecord(stored) ? stored : {}
  const places = { screen: isFloat(screen) ? screen : null, strip: isFloat(strip) ? strip : null }
  return { ...DEFAULT, ...places, order: textsIn(order), pill: pill === 'bottom' ? pill : 'top' }
}

function textsIn(stored: unknown): string[] {
  return Array.isArray(stored) ? stored.filter((each) => typeof each === 'string') : []
}
