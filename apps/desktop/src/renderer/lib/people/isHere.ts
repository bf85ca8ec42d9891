import { useSyncExternalStore } from 'react'

const GONE_AFTER_MS = 5 * 60_000
const TOUCHES = ['pointermove', 'pointerdown', 'wheel', 'keydown']

// By the wall clock: `performance.now()` can stand still while the computer sleeps.
let lastTouchAt = Date.now()
const listeners = new Set<() => void>()

/**
 * Whether someone is at this window. What comes while nobody is there isn't read, and wants to be heard of, also in the
 * conversation that was left in front.
 */
export function isHere(): boolean {
  return document.hasFocus() && Date.now() - lastTouchAt < GONE_AFTER_MS
}

export function useIsHere(): boolean {
  return useSyncExternalStore(onReturn, isHere)
}

/** Tells when someone is back. */
export function onReturn(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Gives the function that ends it. */
export function noteTouches(): () => void {
  const life = new AbortController()
  const note = ({ type }: Event) => {
    const isBack = type === 'focus' || !isHere()
    lastTouchAt = Date.now()
    if (isBack) for (const listener of listeners) listener()
  }
  for (const name of TOUCHES) window.addEventListener(name, note, { signal: life.signal, capture: true, passive: true })
  // Not while it is captured: focus that moves inside the window, as when a dialog closes by itself, is nobody's touch.
  window.addEventListener('focus', note, { signal: life.signal })
  return () => life.abort()
}
