import { api } from '@varlo/backend/api'
import { useConvex } from 'convex/react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { PairRequest } from '../../../shared/notifySpec'
import { desktop } from '../app/desktop'
import { isHere } from '../people/isHere'
import type { Pair, PairMessage } from '../room/records'
import { ShownBanners } from '../signals/shownBanners'
import { playCue } from '../signals/sound'
import { usePairs } from './PairsProvider'
import { hasUnread, isYou } from './pairRules'

// Who was away for longer finds the rest in the Pair.
const MAX_BANNERS = 10

export interface PairWatch {
  /** Whose banners they are. */
  session: string
  openPairId: string | undefined
  notifications: boolean
}

/** Sounds and shows a banner for a message in a Pair, unless the person is looking at it. */
export function usePairSignals({ session, openPairId, notifications }: PairWatch): void {
  const { pairs } = usePairs()
  const client = useConvex()
  const known = useRef<ReadonlyMap<string, number>>(undefined)
  const [shown] = useState(() => new ShownBanners<PairRequest>(session))
  const seenId = useRef<() => string | undefined>(() => undefined)
  const isOver = useRef(false)

  useEffect(() => {
    seenId.current = () => (isHere() ? openPairId : undefined)
    shown.takeAway(({ pairId }) => pairId === openPairId)
  }, [shown, openPairId])
  useEffect(() => {
    isOver.current = false
    return () => {
      isOver.current = true
    }
  }, [])

  const tell = useEffectEvent((now: Pair[]) => {
    const before = known.current
    known.current = new Map(now.map(({ pairId, seq }) => [pairId, seq]))
    const news = pairsWithNews(before, now, seenId.current())
    if (news.length > 0) playCue('message')
    if (notifications && desktop.notify) for (const pair of news) void showBanners(pair, before?.get(pair.pairId) ?? 0)
  })
  useEffect(() => {
    if (!pairs) return
    tell(pairs)
    const read = new Set<string>(pairs.filter((pair) => !hasUnread(pair)).map(({ pairId }) => pairId))
    shown.takeAway(({ pairId }) => read.has(pairId))
  }, [shown, pairs])

  async function showBanners(pair: Pair, after: number) {
    const paginationOpts = { numItems: Math.min(pair.unread, MAX_BANNERS), cursor: null }
    const found = await client.query(api.pairs.messagesPage, { pairId: pair.pairId, paginationOpts }).catch(() => null)
    if (!found || isOver.current || seenId.current() === pair.pairId) return
    for (const banner of pairBanners(pair, found.page, after)) shown.show(banner)
  }
}

/** A Pair that wasn't listed before is no news: the person has just joined it, or loaded older ones. */
export function pairsWithNews(known: ReadonlyMap<string, number> | undefined, now: Pair[], seenId?: string): Pair[] {
  return now.filter((pair) => {
    const before = known?.get(pair.pairId)
    return before !== undefined && pair.seq > before && hasUnread(pair) && pair.pairId !== seenId
  })
}

/** Oldest first, and none for what the person wrote in another window. */
function pairBanners({ pairId, people }: Pair, newestFirst: PairMessage[], after: number): PairRequest[] {
  const me = people.find(isYou)?.id
  return newestFirst
    .filter(({ seq, from }) => seq > after && from.id !== me)
    .map(({ messageId, from, body }) => ({
      kind: 'pair' as const,
      id: `pair:${messageId}`,
      who: from.name,
      text: body,
      pairId,
    }))
    .reverse()
}
