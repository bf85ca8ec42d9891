import { readFile } from 'node:fs/promises'
import { extname, join, sep } from 'node:path'
import { decodeSafe } from '../../shared/deepLinks'

/** Where the window's files come from. */
export interface PageSource {
  rendererDir: string
  devServer: string | undefined
}

const SCRIPT = 'text/javascript; charset=utf-8'
const MIME: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': SCRIPT,
  '.mjs': SCRIPT,
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.json': 'application/json',
  '.wasm': 'application/wasm',
}

export async function pageFile(source: PageSource, address: URL, headers: Record<string, string>): Promise<Response> {
  if (source.devServer) return fromDevServer(source.devServer, address, headers)
  const path = decodeSafe(address.pathname === '/' ? '/index.html' : address.pathname)
  if (path === undefined) return new Response('Bad request', { status: 400 })
  const file = join(source.rendererDir, path)
  const body = file.startsWith(source.rendererDir + sep) && (await readFile(file).catch(() => undefined))
  return body ? new Response(body, { headers: withType(headers, MIME[extname(file)]) }) : notFound()
}

export function notFound(): Response {
  return new Response('Not found', { status: 404 })
}

/** Its own content type counts: it answers for a stylesheet with a script. */
async function fromDevServer(devServer: string, address: URL, headers: Record<string, string>): Promise<Response> {
  const answer = await fetch(new URL(devServer).origin + address.pathname + address.search)
  return new Response(answer.body, {
    status: answer.status,
    headers: withType(headers, answer.headers.get('content-type')),
  })
}

function withType(headers: Record<string, string>, type: string | null | undefined): Record<string, string> {
  return type ? { ...headers, 'content-type': type } : headers
}
