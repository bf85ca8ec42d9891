import { useSyncExternalStore } from 'react'

const AWAY_AFTER_MS = 10 * 60_000
const LOOK_EVERY_MS = 30_000
const SIGNS_OF_A_PERSON = ['pointermove', 'pointerdown', 'wheel', 'keydown', 'focus']

let lastSignAt = Number.NEGATIVE_INFINITY

/**
 * False once nobody has touched this window for long. Whoever only looks on, as beside another program, is taken for
 * away in the end, so nothing that they see may stop then.
 */
export function useIsAttended(): boolean {
  return useSyncExternalStore(subscribe, isAttended)
}

function isAttended(): boolean {
  return performance.now() - lastSignAt < AWAY_AFTER_MS
}

function subscribe(listener: () => void): () => void {
  const life = new AbortController()
  const note = () => {
    const wasAttended = isAttended()
    lastSignAt = performance.now()
    if (!wasAttended) listener()
  }
  for (const name of SIGNS_OF_A_PERSON)
    window.addEventListener(name, note, { signal: life.signal, capture: true, passive: true })
  const timer = setInterval(listener, LOOK_EVERY_MS)
  // Whatever has just opened was opened by someone.
  note()
  return () => {
    life.abort()
    clearInterval(timer)
  }
}
