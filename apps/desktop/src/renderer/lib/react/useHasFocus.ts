import { useSyncExternalStore } from 'react'

/** Whether the window is in front. Whether someone looks at it, `isHere` tells better. */
export function useHasFocus(): boolean {
  return useSyncExternalStore(subscribe, () => document.hasFocus())
}

function subscribe(listener: () => void): () => void {
  const life = new AbortController()
  window.addEventListener('focus', listener, { signal: life.signal })
  window.addEventListener('blur', listener, { signal: life.signal })
  return () => life.abort()
}
