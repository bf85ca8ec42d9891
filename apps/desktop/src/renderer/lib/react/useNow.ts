import { useEffect, useState } from 'react'

const RUN_CARD_TICK_MS = 1000

/** The present, read again every `every` ms while `active`: 1000 for timers, 15,000 or more for ages. */
export function useNow(every = 1000, active = true): number {
  const [now, setNow] = useState(Date.now)
  const [wasActive, setWasActive] = useState(active)
  if (active !== wasActive) {
    setWasActive(active)
    if (active) setNow(Date.now())
  }

  useEffect(() => {
    if (!active) return
    const timer = setInterval(() => setNow(Date.now()), every)
    return () => clearInterval(timer)
  }, [every, active])

  return now
}

export interface RunCardClock {
  read: () => number
  subscribe: (listener: () => void) => () => void
}

/**
 * One timer for all the rows of a view, running only while a row listens. A row that reads its text through
 * `useSyncExternalStore` draws again only when that text changes.
 */
export function createRunCardClock(): RunCardClock {
  const listeners = new Set<() => void>()
  let now = Date.now()
  let timer: ReturnType<typeof setInterval> | undefined

  function tick() {
    now = Date.now()
    for (const listener of listeners) listener()
  }

  return {
    read: () => now,
    subscribe(listener) {
      if (listeners.size === 0) {
        now = Date.now()
        timer = setInterval(tick, RUN_CARD_TICK_MS)
      }
      listeners.add(listener)
      return () => {
        listeners.delete(listener)
        if (listeners.size === 0) clearInterval(timer)
      }
    },
  }
}
