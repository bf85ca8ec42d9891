export const APP_SCHEME = 'varlo-room'
export const APP_HOST = 'app'
export const APP_ORIGIN = `${APP_SCHEME}://${APP_HOST}`
export const FRAME_SCHEME = 'varlo-frame'

/**
 * Features of the browser engine. Without the first, a frame can't be forbidden to take the focus by itself. Without the
 * second, all posted pages share a process, where one that never stops ends them all until the app restarts.
 */
export const FRAME_FEATURES = 'BlockingFocusWithoutUserActivation,IsolateSandboxedIframes:grouping/per-document'

export type FrameHost = 'sandbox' | 'browser'

/** An installed browser can't be taught new schemes, so there each of our origins goes by another name. */
export const CHROMIUM_ORIGINS = {
  app: 'https://varlo-app.localhost',
  sandbox: 'https://varlo-sandbox.localhost',
  browser: 'https://varlo-browser.localhost',
} as const

/** The origin of a frame as the page at `pageAddress` must write it, in `src` and when it posts messages. */
export function frameOrigin(host: FrameHost, pageAddress: string = location.href): string {
  return originOf(pageAddress) === CHROMIUM_ORIGINS.app ? CHROMIUM_ORIGINS[host] : `${FRAME_SCHEME}://${host}`
}

/** Not `URL.origin`, which is "null" for our own schemes. */
export function originOf(address: string): string | undefined {
  if (!URL.canParse(address)) return undefined
  const { protocol, host } = new URL(address)
  return `${protocol}//${host}`
}
