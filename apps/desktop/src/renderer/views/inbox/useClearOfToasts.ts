import { type RefObject, useLayoutEffect } from 'react'

const GAP_PX = 8

/** Toasts stack up from the top, and must never cover the command that a key would allow. */
export function useClearOfToasts(
  list: RefObject<HTMLElement | null>,
  markedId: string | undefined,
  rowCount: number,
  mayScroll: boolean,
) {
  useLayoutEffect(() => {
    const [toasts, rows] = [document.querySelector('.toasts'), list.current]
    if (!toasts || !rows || !mayScroll) return
    // It also reports at once, after the marked row has been scrolled into view.
    const watcher = new ResizeObserver(() => makeWay(rows, toasts))
    watcher.observe(toasts)
    return () => watcher.disconnect()
  }, [list, markedId, rowCount, mayScroll])
}

function makeWay(rows: HTMLElement, toasts: Element): void {
  rows.style.paddingTop = ''
  const [marked, scroller] = [rows.querySelector('[data-focused]'), rows.parentElement]
  if (!marked || !scroller || toasts.childElementCount === 0) return
  const covered = () => toasts.getBoundingClientRect().bottom + GAP_PX - marked.getBoundingClientRect().top
  const isScrolledAway = marked.getBoundingClientRect().bottom < scroller.getBoundingClientRect().top
  if (covered() <= 0 || isScrolledAway) return
  scroller.scrollTop -= covered()
  if (covered() > 0) rows.style.paddingTop = `${covered()}px`
}
