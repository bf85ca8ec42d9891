import { useLayoutEffect, useSyncExternalStore } from 'react'
import { createStore } from '../../react/store'

// How many call bars on screen show the own call's controls. While one does, the sidebar's dock steps aside.
const stageBars = createStore(0)

export function useStageBar(isCounted: boolean): void {
  useLayoutEffect(() => {
    if (!isCounted) return
    stageBars.write(stageBars.read() + 1)
    return () => stageBars.write(stageBars.read() - 1)
  }, [isCounted])
}

export function useHasStageBar(): boolean {
  return useSyncExternalStore(stageBars.subscribe, () => stageBars.read() > 0)
}
