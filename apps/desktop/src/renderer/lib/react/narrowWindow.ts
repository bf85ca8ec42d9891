import { useSyncExternalStore } from 'react'

const NARROW = '(max-width: 1099px)'

/** In a narrow window what else stands beside a view lies over it, and opens only when it's asked for. */
export function useNarrowWindow(): boolean {
  return useSyncExternalStore(followWidth, () => matchMedia(NARROW).matches)
}

function followWidth(onChange: () => void): () => void {
  const query = matchMedia(NARROW)
  query.addEventListener('change', onChange)
  return () => query.removeEventListener('change', onChange)
}
