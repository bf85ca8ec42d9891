import { useEffect, useEffectEvent } from 'react'
import { beatAlone } from '../../lib/room/beatAlone'

const WATCH_EVERY_MS = 15_000

/**
 * Tells the room again and again that this member looks at a surface, for as long as `surfaceId` names one.
 * Nothing is sent on leaving: the room forgets a watcher who falls silent.
 */
export function useWatching(surfaceId: string | undefined, watch: () => unknown): void {
  const beat = useEffectEvent(watch)
  useEffect(() => {
    if (surfaceId === undefined) return
    const tell = beatAlone(() => beat())
    void tell()
    const timer = setInterval(tell, WATCH_EVERY_MS)
    return () => clearInterval(timer)
  }, [surfaceId])
}
