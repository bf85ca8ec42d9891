import { isRecord } from '@varlo/protocol/isRecord'
import { useSyncExternalStore } from 'react'
import { frameOrigin } from '../../../shared/origins'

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
  } as const
}

export function postToFrame(frame: HTMLIFrameElement | null, message: Record<string, unknown>): void {
  frame?.contentWindow?.postMessage({ source: 'varlo-room', ...message }, '*')
}

/** Returns its end. */
export function listenToFrame(frame: HTMLIFrameElement, hear: (message: Record<string, unknown>) => void): () => void {
  function receive({ source, data }: MessageEvent<unknown>) {
    if (source === frame.contentWindow && isRecord(data) && data.source === 'varlo-frame') hear(data)
  }
  window.addEventListener('message', receive)
  return () => window.removeEventListener('message', receive)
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
