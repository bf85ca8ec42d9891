import { isRecord } from '@varlo/protocol/isRecord'
import { useSyncExternalStore } from 'react'
import { frameOrigin } from '../../../shared/origins'

const MOST_MESSAGES_A_SECOND = 50

// A sandboxed frame has no origin that could be named, so both sides go by the window that a message came from.

/** The frames' origin is served by the app. A plain browser that shows the window has none. */
export function hasFrames(): boolean {
  return globalThis.varlo !== undefined
}

/** Scripts and nothing else: with any further right a page could reach the app's storage or leave its frame. */
export function sandboxedFrame(path: string) {
  return {
    src: frameOrigin('sandbox') + path,
    sandbox: 'allow-scripts',
    // Or a page could take the keyboard from the message box, and read what is typed next.
    allow: "focus-without-user-activation 'none'",
    referrerPolicy: 'no-referrer',
    // Nobody writes in it: when it goes, the focus goes on as after any other control.
    'data-watched': true,
  } as const
}

export function postToFrame(frame: HTMLIFrameElement | null, message: Record<string, unknown>): void {
  frame?.contentWindow?.postMessage({ source: 'varlo-room', ...message }, '*')
}

/** Hears one of our own pages. Returns its end. */
export function listenToFrame(frame: HTMLIFrameElement, hear: (message: Record<string, unknown>) => void): () => void {
  return takeMessages(frame, ({ source, data }) => {
    if (source === frame.contentWindow && isRecord(data) && data.source === 'varlo-frame') hear(data)
  })
}

/** Calls `onFlood` when a frame sends so much that the window would soon do nothing but take its messages. */
export function countMessages(onFlood: () => void): () => boolean {
  let count = 0
  let since = Number.NEGATIVE_INFINITY
  return () => {
    const now = performance.now()
    if (now - since > 1000) {
      since = now
      count = 0
    }
    if (++count <= MOST_MESSAGES_A_SECOND) return true
    onFlood()
    return false
  }
}

const takers = new Map<MessageEventSource, (event: MessageEvent<unknown>) => void>()

/** Takes what comes from the frame and from all frames inside it. Returns its end. */
export function takeMessages(frame: HTMLIFrameElement, take: (event: MessageEvent<unknown>) => void): () => void {
  const { contentWindow } = frame
  if (!contentWindow) return () => {}
  takers.set(contentWindow, take)
  // One for all frames, and ahead of any other.
  window.addEventListener('message', passOn, { capture: true })
  return () => takers.delete(contentWindow)
}

function passOn(event: MessageEvent<unknown>): void {
  // What is still on its way from a frame that has gone comes from nowhere.
  if (event.source === null) event.stopImmediatePropagation()
  else takers.get(outermost(event.source))?.(event)
}

function outermost(source: MessageEventSource): MessageEventSource {
  let frame = source
  while ('parent' in frame && frame.parent !== frame.top) frame = frame.parent
  return frame
}

export function isDark(): boolean {
  return document.documentElement.dataset.theme !== 'light'
}

export function useIsDark(): boolean {
  return useSyncExternalStore(watchTheme, isDark)
}

export function themeColors() {
  const style = getComputedStyle(document.documentElement)
  const read = (name: string) => style.getPropertyValue(`--${name}`).trim()
  return {
    ground: read('ground'),
    raised: read('raised'),
    line: read('line'),
    text: read('text'),
    muted: read('muted'),
    select: read('working'),
  }
}

function watchTheme(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange)
  observer.observe(document.documentElement, { attributeFilter: ['data-theme'] })
  return () => observer.disconnect()
}
