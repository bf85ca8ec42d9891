import { useEffect, useEffectEvent, useState } from 'react'
import { desktop } from '../../lib/app/desktop'
import type { PairId } from '../../lib/room/records'

/** The session for the banners of a home without a team, where only Pairs have any. */
export function useHomeBanners(openPair: (pairId: PairId) => void): string {
  const [session] = useState(() => crypto.randomUUID())
  const open = useEffectEvent(openPair)
  useEffect(() => {
    const stop = desktop.onNotification?.((answer) => {
      if (answer.session === session && answer.request.kind === 'pair') open(answer.request.pairId as PairId)
    })
    // After listening: it also hands over the click that opened this window.
    void desktop.reconcileNotifications?.(session, [])
    return () => {
      stop?.()
      void desktop.endNotificationSession?.(session)
    }
  }, [session])
  return session
}
