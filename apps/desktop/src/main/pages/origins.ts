import { APP_HOST } from '../../shared/origins'
import { browserFrameResponse } from './browserFrame'
import { frameResponse } from './frame'
import { notFound, type PageSource, pageFile } from './pageFiles'

const VIEWER_CSP = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  'img-src data: blob:',
  'font-src data: blob:',
  'worker-src blob:',
  "connect-src 'none'",
  "frame-src 'none'",
  "form-action 'none'",
  "base-uri 'none'",
].join('; ')

const VIEWER_HEADERS = {
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
  'content-security-policy': VIEWER_CSP,
  // A sandboxed page has no origin, so even its own module scripts count as foreign.
  'access-control-allow-origin': '*',
}

export async function appResponse(source: PageSource, policy: string, address: URL): Promise<Response> {
  return address.host === APP_HOST ? pageFile(source, address, { 'content-security-policy': policy }) : notFound()
}

export async function frameOriginResponse(source: PageSource, address: URL): Promise<Response> {
  if (address.host === 'browser') return browserFrameResponse(source, address)
  if (address.host !== 'sandbox') return notFound()
  const shell = frameResponse(address.pathname)
  if (shell) return shell
  return source.devServer || isViewerPath(address.pathname) ? pageFile(source, address, VIEWER_HEADERS) : notFound()
}

/** An escaped slash or backslash would lead out of `assets` once the path is decoded. */
function isViewerPath(path: string): boolean {
  return path === '/pdf-frame.html' || (path.startsWith('/assets/') && !/%2f|%5c|\\/i.test(path))
}
