import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { MAX_DELIVERY_BYTES } from '@varlo/protocol/node/webhookSignatures'
import { type DeliveryOutcome, handleMcpWebhookDelivery, type WebhookHook } from './delivery'

export const WELL_KNOWN_PATH = '/.well-known/mcp-webhook-receiver.json'

const DROP_IDLE_MS = 25
const ANY_BASE = 'http://receiver'
const TOO_LARGE = { status: 413, reason: `Payload exceeds ${MAX_DELIVERY_BYTES} byte limit.` }

export interface ReceiverSettings {
  host?: string
  port?: number
  /** Lists the hooks' paths to anyone who asks. */
  wellKnown?: boolean
}

export type WebhookReceiver = Awaited<ReturnType<typeof startMcpWebhookReceiver>>

type Answer = DeliveryOutcome & { allow?: string }

/** A small HTTP server on which each hook has a path of its own. */
export async function startMcpWebhookReceiver({ host = '127.0.0.1', port = 0, wellKnown }: ReceiverSettings = {}) {
  const hooks = new Map<string, WebhookHook>()
  let closing: Promise<unknown> | undefined

  async function answer(request: IncomingMessage): Promise<Answer> {
    const { url = '', method, headers } = request
    if (!URL.canParse(url, ANY_BASE)) return { status: 400 }
    const path = new URL(url, ANY_BASE).pathname
    if (wellKnown && path === WELL_KNOWN_PATH) {
      return method === 'GET' ? { status: 200, body: { receivers: [...hooks.keys()] } } : { status: 405, allow: 'GET' }
    }
    const hook = hooks.get(path)
    if (!hook) return { status: 404 }
    if (method !== 'POST') return { status: 405, allow: 'POST' }
    if (Number(headers['content-length']) > MAX_DELIVERY_BYTES) return TOO_LARGE
    const body = await readBoundedRequestBody(request)
    return typeof body === 'string' ? handleMcpWebhookDelivery(hook, headers, body) : body
  }

  const server = createServer(async (request, response) => {
    const { status, body, allow } = await answer(request).catch((): Answer => ({ status: 500 }))
    const content = body ? JSON.stringify(body) : ''
    response.writeHead(status, {
      'content-length': Buffer.byteLength(content),
      ...(body && { 'content-type': 'application/json' }),
      ...(allow && { allow }),
      ...((closing || status === TOO_LARGE.status) && { connection: 'close' }),
    })
    response.end(content)
  })
  server.on('clientError', (_error, socket) => socket.destroy())
  await once(server.listen(port, host.replace(/^\[|\]$/g, '')), 'listening')
  const usedPort = (server.address() as AddressInfo).port
  const baseUrl = `http://${/^[^[].*:|^:/.test(host) ? `[${host}]` : host}:${usedPort}`

  return {
    port: usedPort,
    baseUrl,
    add(hook: WebhookHook, wanted = `/hooks/${randomBytes(18).toString('base64url')}`) {
      const path = hookPath(wanted)
      hooks.set(path, hook)
      return { path, url: baseUrl + path }
    },
    remove: (path: string) => void hooks.delete(path),
    /** Deliveries under way are answered first. */
    close(): Promise<unknown> {
      const dropping = setInterval(() => server.closeIdleConnections(), DROP_IDLE_MS)
      closing ??= new Promise((closed) => server.close(closed))
      return closing.finally(() => clearInterval(dropping))
    },
  }
}

/** As a request will spell it. */
export function hookPath(wanted: string): string {
  return new URL(`${ANY_BASE}${wanted.startsWith('/') ? '' : '/'}${wanted}`).pathname
}

function readBoundedRequestBody(request: IncomingMessage): Promise<string | DeliveryOutcome> {
  return new Promise((resolve) => {
    const chunks: Buffer[] = []
    let size = 0
    request.on('data', (chunk: Buffer) => {
      size += chunk.length
      if (size <= MAX_DELIVERY_BYTES) return void chunks.push(chunk)
      request.pause()
      resolve(TOO_LARGE)
    })
    request.on('end', () => resolve(Buffer.concat(chunks).toString('utf8'))).on('error', () => resolve({ status: 400 }))
  })
}
