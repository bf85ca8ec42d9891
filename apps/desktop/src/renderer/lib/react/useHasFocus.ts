import { useSyncExternalStore } from 'react'

/** Whether the person is at this window: what comes while they are elsewhere isn't read. */
export function useHasFocus(): boolean {
  return useSyncExternalStore(subscribe, () => document.hasFocus())
}

function subscribe(listener: () => void): () => void {
  const life = new AbortController()
  window.addEventListener('focus', listener, { signal: life.signal })
  window.addEventListener('blur', listener, { signal: life.signal })
  return () => life.abort()
}
