import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream as NodeStream } from 'node:stream/web'
import { WebSocketServer } from 'ws'
import type { Room } from '../room'
import { answerClient } from './clientRoutes'
import { MAX_BODY_BYTES, streamOf } from './http'
import type { Ports } from './ports'
import { Session } from './session'
import { answerSite } from './siteRoutes'

const SYNC_PATH = /^\/api\/(?:[^/]+\/)?sync$/

const CHALLENGE = '?challenge='

export interface Doorman {
  answerFirst(request: Request): Response | undefined
  prove(challenge: string): string
}

type Answer = (request: Request) => Promise<Response>

/**
 * Puts the room on its ports, and answers a function that closes them. `answerFirst` may take any request. `prove`
 * answers the challenge of a page: it can't ask before its WebSocket is open, so the proof is the first message there.
 */
export function serve(room: Room, ports: Ports, { answerFirst, prove }: Doorman): () => void {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_BODY_BYTES })
  ports.client.on('upgrade', (request, connection, head) => {
    const [path = '', challenge] = request.url?.split(CHALLENGE) ?? []
    if (!SYNC_PATH.test(path)) return connection.destroy()
    sockets.handleUpgrade(request, connection, head, (socket) => {
      if (challenge) socket.send(prove(challenge))
      new Session(room, socket, connection)
    })
  })
  const client: Answer = async (request) => answerFirst(request) ?? answerClient(room, request)
  const site: Answer = async (request) => answerFirst(request) ?? answerSite(room, request)
  ports.client.on('request', listener(ports.url, client))
  ports.site.on('request', listener(ports.siteUrl, site))
  return () => {
    for (const socket of sockets.clients) socket.terminate()
    for (const server of [ports.client, ports.site]) server.close().closeAllConnections()
  }
}

function listener(origin: string, answer: Answer): RequestListener {
  return async (incoming, outgoing) => {
    try {
      await send(await answer(toRequest(origin, incoming)), incoming, outgoing)
    } catch {
      // Either the client has gone, or what it sent is nothing that a `Request` can hold.
      outgoing.destroy()
    }
  }
}

function toRequest(origin: string, incoming: IncomingMessage): Request {
  const { method, url = '' } = incoming
  const headers = Object.entries(incoming.headers).map(([name, value]): [string, string] => [name, String(value)])
  const body = method === 'GET' || method === 'HEAD' ? undefined : streamOf(incoming)
  const init = { method, headers, body, duplex: 'half' as const }
  return new Request(`${origin}/${url.replace(/^\//, '')}`, init)
}

async function send(response: Response, incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
  // The unread rest of a refused upload would stand in the way of the next request.
  if (!incoming.complete) outgoing.shouldKeepAlive = false
  // A newer Node.js pipes nothing into a connection that has ended, and leaves the source open.
  if (outgoing.destroyed) return response.body?.cancel()
  outgoing.writeHead(response.status, [...response.headers].flat())
  // Given a web stream, `pipeline` would notice that the client has gone only at the stream's next bytes.
  if (response.body) await pipeline(Readable.fromWeb(response.body as NodeStream), outgoing)
  else outgoing.end()
}
