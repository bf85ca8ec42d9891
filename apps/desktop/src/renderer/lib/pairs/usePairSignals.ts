import { useEffect, useEffectEvent, useRef } from 'react'
import type { Pair } from '../room/records'
import { playCue } from '../signals/sound'
import { usePairs } from './PairsProvider'
import { hasUnread } from './pairRules'

/** Sounds for a message in a Pair, unless the person is looking at it. */
export function usePairRing(openPairId: string | undefined): void {
  const { pairs } = usePairs()
  const known = useRef<ReadonlyMap<string, number>>(undefined)

  const ring = useEffectEvent((now: Pair[]) => {
    const seenId = document.hasFocus() ? openPairId : undefined
    if (hasNews(known.current, now, seenId)) playCue('message')
    known.current = new Map(now.map(({ pairId, seq }) => [pairId, seq]))
  })
  useEffect(() => {
    if (pairs) ring(pairs)
  }, [pairs])
}

/** A Pair that wasn't listed before is no news: the person has just joined it, or loaded older ones. */
export function hasNews(known: ReadonlyMap<string, number> | undefined, now: Pair[], seenId?: string): boolean {
  return now.some((pair) => {
    const before = known?.get(pair.pairId)
    return before !== undefined && pair.seq > before && hasUnread(pair) && pair.pairId !== seenId
  })
}
