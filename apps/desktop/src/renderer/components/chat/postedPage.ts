import { isRecord } from '@varlo/protocol/isRecord'
import { countMessages, postToFrame, takeMessages } from '../../lib/app/frames'

const MOST_SHRINKS = 3

/** How high a posted page is shown, and how often it has shrunk by itself. */
export interface PageHeight {
  height: number
  shrinks: number
}

/**
 * A page that grows and shrinks in turn would move everything around it for ever, so after a few times it keeps its
 * height, until someone works in it.
 */
export function nextHeight({ height, shrinks }: PageHeight, wanted: number, mayShrink: boolean): PageHeight {
  if (mayShrink) return { height: wanted, shrinks: 0 }
  if (wanted >= height) return { height: wanted, shrinks }
  return shrinks < MOST_SHRINKS ? { height: wanted, shrinks: shrinks + 1 } : { height, shrinks }
}

interface PageHost {
  /** Asked whenever the frame is ready for it. */
  html(): string
  /** A wide page has a scrollbar at the lower edge of its frame. */
  onHeight(height: number, isWide: boolean): void
  onFlood(): void
}

/**
 * Puts a posted page into its frame. What the page itself sends is counted, and nobody reads it: that alone can take
 * seconds. Returns its end.
 */
export function hostPage(frame: HTMLIFrameElement, { html, onHeight, onFlood }: PageHost): () => void {
  const mayGoOn = countMessages(onFlood)
  let heights: MessagePort | undefined
  const stop = takeMessages(frame, (event) => {
    event.stopImmediatePropagation()
    const [port] = event.ports
    if (!mayGoOn() || !port) return
    postToFrame(frame, { type: 'render', html: html() })
    // The frame's own script is the first to speak. A later port may be the page's, also when it has reloaded itself.
    if (heights) return
    heights = port
    port.onmessage = ({ data }: MessageEvent<unknown>) => {
      if (mayGoOn() && isRecord(data) && typeof data.height === 'number' && !Number.isNaN(data.height)) {
        onHeight(data.height, data.isWide === true)
      }
    }
  })
  return () => {
    stop()
    heights?.close()
  }
}
