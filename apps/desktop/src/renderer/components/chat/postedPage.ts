import { isRecord } from '@varlo/protocol/isRecord'
import { postToFrame, takeMessages } from '../../lib/app/frames'

const MOST_MESSAGES_A_SECOND = 50
// A page that starts anew takes a new frame, which costs the window far more than a message.
const MESSAGES_PER_RELOAD = 10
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

/** Says when a page has sent so much that the window would soon do nothing but take its messages. */
export class MessageCount {
  private count = 0
  private since = Number.NEGATIVE_INFINITY

  isTooHigh(more: number, now = performance.now()): boolean {
    if (now - this.since > 1000) {
      this.since = now
      this.count = 0
    }
    this.count += more
    return this.count > MOST_MESSAGES_A_SECOND
  }
}

interface PageHost {
  count: MessageCount
  /** Asked when the frame is ready for it. */
  html(): string
  /** A wide page has a scrollbar at the lower edge of its frame. */
  onHeight(height: number, isWide: boolean): void
  /** The page has left its frame, as when it reloads itself, and needs a new one. */
  onReload(): void
  onFlood(): void
}

/**
 * Puts a posted page into its frame. What the page itself sends is counted, and nobody reads it: that alone can take
 * seconds. Returns its end.
 */
export function hostPage(frame: HTMLIFrameElement, { count, html, onHeight, onReload, onFlood }: PageHost): () => void {
  let heights: MessagePort | undefined
  const stop = takeMessages(frame, (event) => {
    event.stopImmediatePropagation()
    const [port] = event.ports
    const isReload = port !== undefined && heights !== undefined
    if (count.isTooHigh(isReload ? MESSAGES_PER_RELOAD : 1)) return onFlood()
    if (isReload) return onReload()
    // The frame's own script is the first to speak, and heights come only by the port that it hands over.
    if (!port) return
    heights = port
    port.onmessage = ({ data }: MessageEvent<unknown>) => {
      if (count.isTooHigh(1)) onFlood()
      else if (isRecord(data) && typeof data.height === 'number' && !Number.isNaN(data.height)) {
        onHeight(data.height, data.isWide === true)
      }
    }
    postToFrame(frame, { type: 'render', html: html() })
  })
  return () => {
    stop()
    heights?.close()
  }
}
