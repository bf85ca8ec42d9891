import { useSyncExternalStore } from 'react'
import type { RunCardClock } from '../../lib/react/useNow'

const skipClock = () => () => {}

/** A text that depends on the time. A tick redraws its reader only when the text changes, and only while `active`. */
export function useClockText<Text extends string | undefined>(
  clock: RunCardClock,
  textAt: (now: number) => Text,
  active = true,
): Text {
  return useSyncExternalStore(active ? clock.subscribe : skipClock, () => textAt(clock.read()))
}
