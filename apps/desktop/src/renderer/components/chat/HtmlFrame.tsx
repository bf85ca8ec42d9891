import { useCallback, useMemo, useState } from 'react'
import { hasFrames, listenToFrame, postToFrame, sandboxedFrame, themeColors, useIsDark } from '../../lib/app/frames'
import { Notice } from '../Notice'
import { themedPage } from './themedPage'
import './HtmlFrame.css'

const FIRST_HEIGHT = 120
const MIN_HEIGHT = 40
const MAX_HEIGHT = 720
const BORDERS = 2
const MAX_REMEMBERED = 50

// A list drops the rows that are far from sight. A page that comes back at its height moves nothing.
const lastHeights = new Map<string, number>()

/** A whole page that someone posted, as high as it needs to be. */
export function HtmlFrame({ html, title }: { html: string; title: string }) {
  const [height, setHeight] = useState(() => lastHeights.get(html) ?? FIRST_HEIGHT)
  const dark = useIsDark()
  // A frame takes one page in its life, so another page or theme needs another frame.
  const frameKey = useMemo(() => crypto.randomUUID(), [html, dark])

  const serve = useCallback(
    (frame: HTMLIFrameElement) =>
      listenToFrame(frame, (message) => {
        if (message.type === 'ready') {
          postToFrame(frame, { type: 'render', html: themedPage(html, { dark, ...themeColors() }) })
        } else if (message.type === 'height' && typeof message.height === 'number' && !Number.isNaN(message.height)) {
          frame.dataset.written = ''
          const fitted = Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, message.height)) + BORDERS
          if (lastHeights.size > MAX_REMEMBERED) lastHeights.clear()
          lastHeights.set(html, fitted)
          setHeight(fitted)
        }
      }),
    [html, dark],
  )

  if (!hasFrames()) return <Notice>An HTML page. It shows only in the desktop app.</Notice>
  return (
    <iframe
      key={frameKey}
      ref={serve}
      {...sandboxedFrame('/frame.html')}
      className="html-frame"
      title={title}
      style={{ height }}
    />
  )
}
