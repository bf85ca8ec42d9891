import { useEffect, useLayoutEffect, useRef } from 'react'

const NEAR_END_PX = 40

/** Keeps a list at its end while the reader is there, and what they read in place when older rows come above it. */
export function useFollowing(content: unknown, oldestId: string | undefined) {
  const scroller = useRef<HTMLElement>(null)
  const place = useRef({ isPinned: true, fromEnd: 0, oldestId })

  useLayoutEffect(() => {
    const box = scroller.current
    if (!box || !content) return
    const { isPinned, fromEnd } = place.current
    if (isPinned) box.scrollTop = box.scrollHeight
    else if (oldestId !== place.current.oldestId) box.scrollTop = box.scrollHeight - fromEnd
    place.current = { isPinned, fromEnd: box.scrollHeight - box.scrollTop, oldestId }
  }, [content, oldestId])

  // The foot grows when the agent asks something.
  useEffect(() => {
    const box = scroller.current
    if (!box) return
    const sizes = new ResizeObserver(() => {
      if (place.current.isPinned) box.scrollTop = box.scrollHeight
    })
    sizes.observe(box)
    return () => sizes.disconnect()
  }, [])

  function note(mayPin: boolean): void {
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = scroller.current ?? {}
    const fromEnd = scrollHeight - scrollTop
    Object.assign(place.current, { fromEnd, isPinned: mayPin && fromEnd - clientHeight < NEAR_END_PX })
  }

  return { scroller, onScroll: () => note(true), unpin: () => note(false) }
}
