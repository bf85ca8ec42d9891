import { useEffect } from 'react'

/** Calls `read` now, and whenever the person comes back from a terminal or the system's settings. */
export function useOnReturn(read: () => void): void {
  useEffect(() => {
    const life = new AbortController()
    read()
    window.addEventListener('focus', () => read(), life)
    document.addEventListener('visibilitychange', () => document.hidden || read(), life)
    return () => life.abort()
  }, [read])
}
