import { join } from 'node:path'
import { decodeSafe } from '../../shared/deepLinks'
import { type PageSource, pageFile } from './pageFiles'

const HYPERBEAM = 'https://*.hyperbeam.com'

/** The shared browser's client fetches and runs code, so it has an origin of its own with nothing of the app in it. */
export async function browserFrameResponse(source: PageSource, address: URL): Promise<Response> {
  const headers = {
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    'content-security-policy': csp(source.devServer !== undefined),
  }
  if (source.devServer) return pageFile(source, address, headers)
  const found = isFramePath(address.pathname) ? await pageFile(source, address, headers) : undefined
  return found?.ok ? found : new Response('Not found', { status: 404, headers })
}

export function csp(dev: boolean): string {
  return [
    "default-src 'none'",
    `script-src 'self' blob:${dev ? " 'unsafe-inline'" : ''}`,
    "style-src 'self' 'unsafe-inline'",
    `connect-src ${HYPERBEAM} wss://*.hyperbeam.com${dev ? " 'self' ws://localhost:* ws://127.0.0.1:*" : ''}`,
    `img-src data: blob: ${HYPERBEAM}`,
    `media-src blob: mediastream: ${HYPERBEAM}`,
    `font-src data: ${HYPERBEAM}`,
    'worker-src blob:',
    `frame-src ${HYPERBEAM}`,
    "form-action 'none'",
    "base-uri 'none'",
    "object-src 'none'",
  ].join('; ')
}

/** Judged by where it leads once decoded: an escaped slash could lead out of `assets`. */
function isFramePath(escaped: string): boolean {
  const path = join('/', decodeSafe(escaped) ?? '')
  return path === join('/browser-frame.html') || path.startsWith(join('/assets/'))
}
