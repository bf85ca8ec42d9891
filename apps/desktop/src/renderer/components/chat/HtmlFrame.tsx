import { useCallback, useEffect, useMemo, useReducer, useState } from 'react'
import { flushSync } from 'react-dom'
import { hasFrames, sandboxedFrame, themeColors, useIsDark } from '../../lib/app/frames'
import { Notice } from '../Notice'
import { hostPage, nextHeight, type PageHeight } from './postedPage'
import { themedPage } from './themedPage'
import './HtmlFrame.css'

const FIRST_HEIGHT = 120
const MIN_HEIGHT = 40
const MAX_HEIGHT = 720
const BORDERS = 2
const MAX_REMEMBERED = 50

// A list drops the rows that are far from sight. A page that comes back at its height moves nothing.
const lastHeights = new Map<string, PageHeight>()
const stoppedPages = new Set<string>()

/** A whole page that someone posted, as high as it needs to be. */
export function HtmlFrame({ html, title }: { html: string; title: string }) {
  const [shown, setShown] = useState(() => lastHeights.get(html) ?? { height: FIRST_HEIGHT, shrinks: 0 })
  const [isWide, setWide] = useState(false)
  const [, drawAnew] = useReducer((times: number) => times + 1, 0)
  const dark = useIsDark()
  // A frame takes one page in its life, so another page or theme needs another frame.
  const frameKey = useMemo(() => crypto.randomUUID(), [html, dark])

  useEffect(() => remember(html, shown), [html, shown])

  const serve = useCallback(
    (frame: HTMLIFrameElement) =>
      hostPage(frame, {
        html: () => themedPage(html, { dark, ...themeColors() }),
        onHeight(height, isWide) {
          const isFirst = frame.dataset.written === undefined
          frame.dataset.written = ''
          const fitted = Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, height)) + BORDERS
          setShown((last) => nextHeight(last, fitted, isFirst || document.activeElement === frame))
          setWide(isWide)
        },
        onFlood() {
          stoppedPages.add(html)
          // At once: until the frame is gone, more keeps coming in.
          flushSync(drawAnew)
        },
      }),
    [html, dark],
  )

  if (!hasFrames()) return <Notice>An HTML page. It shows only in the desktop app.</Notice>
  return (
    <div className="html-frame" style={{ height: shown.height }} data-wide={isWide || undefined}>
      {stoppedPages.has(html) ? (
        <Notice>This page was stopped</Notice>
      ) : (
        <iframe key={frameKey} ref={serve} {...sandboxedFrame('/frame.html')} title={title} />
      )}
    </div>
  )
}

function remember(html: string, height: PageHeight): void {
  if (lastHeights.size > MAX_REMEMBERED) lastHeights.clear()
  lastHeights.set(html, height)
}
