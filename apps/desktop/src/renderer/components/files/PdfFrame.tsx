import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { hasFrames, listenToFrame, postToFrame, sandboxedFrame, themeColors, useIsDark } from '../../lib/app/frames'
import { useSteadyValue } from '../../lib/react/useSteady'
import type { PageSpot } from '../../pdf-frame/messages'
import { Notice } from '../Notice'
import './PdfFrame.css'

export type PagePin = PageSpot & { kind: 'page' }

/** Comments on other kinds of file are pinned in other ways. */
type AnyPin = PagePin | { kind: string }

interface PdfFrameProps {
  /** A frame loads the bytes that it has at its start. Other bytes need another frame. */
  data: ArrayBuffer
  title: string
  pins?: readonly { commentId: string; n: number; pin: AnyPin }[]
  /** A comment's id. */
  selected?: string | null
  draft?: AnyPin | null
  /** Whether a click on a page places a pin. */
  placing?: boolean
  onPlace?: (pin: PagePin) => void
  onSelect?: (commentId: string) => void
  onPages?: (pages: number) => void
  /** Escape, pressed while the focus is in the frame. */
  onEscape?: () => void
}

/** A PDF is parsed and drawn in a frame that can reach neither the app nor the network. */
export function PdfFrame({ data, title, pins = [], selected, draft, placing = false, ...handlers }: PdfFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const [isReady, setReady] = useState(false)
  const [hasFailed, setFailed] = useState(false)
  const [bytes] = useState(data)
  const dark = useIsDark()
  const shown = useSteadyValue({
    pins: pins.flatMap(({ commentId, n, pin }) => (isOnPage(pin) ? [{ id: commentId, n, ...spotOf(pin) }] : [])),
    selected: selected ?? null,
    draft: draft && isOnPage(draft) ? spotOf(draft) : null,
  })

  const hear = useEffectEvent(({ type, page, x, y, id, pages }: Record<string, unknown>) => {
    if (type === 'ready') setReady(true)
    else if (type === 'escape') handlers.onEscape?.()
    else if (type === 'failed') setFailed(true)
    else if (type === 'loaded' && typeof pages === 'number') handlers.onPages?.(pages)
    else if (type === 'select' && typeof id === 'string') handlers.onSelect?.(id)
    else if (type === 'place' && typeof page === 'number' && typeof x === 'number' && typeof y === 'number') {
      handlers.onPlace?.({ kind: 'page', page, x, y })
    }
  })
  useLayoutEffect(() => (frame.current ? listenToFrame(frame.current, hear) : undefined), [])

  const ready = isReady ? frame.current : null
  useEffect(() => postToFrame(ready, { type: 'theme', dark, colors: themeColors() }), [ready, dark])
  useEffect(() => postToFrame(ready, { type: 'load', data: bytes }), [ready, bytes])
  useEffect(() => postToFrame(ready, { type: 'pins', ...shown }), [ready, shown])
  useEffect(() => postToFrame(ready, { type: 'placing', placing }), [ready, placing])
  useEffect(() => postToFrame(selected ? ready : null, { type: 'reveal', id: selected }), [ready, selected])

  return (
    <div className="pdf-frame">
      {hasFailed && <Notice tone="failed">This PDF can't be opened. Download it to read it elsewhere.</Notice>}
      {hasFrames() ? (
        <iframe ref={frame} {...sandboxedFrame('/pdf-frame.html')} title={title} />
      ) : (
        <Notice>A PDF shows only in the desktop app. Download it to read it elsewhere.</Notice>
      )}
    </div>
  )
}

function isOnPage(pin: AnyPin): pin is PagePin {
  return pin.kind === 'page'
}

function spotOf({ page, x, y }: PagePin): PageSpot {
  return { page, x, y }
}
