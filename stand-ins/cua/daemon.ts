import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import { text } from 'node:stream/consumers'
import { gzipSync } from 'node:zlib'
import { type WebSocket, WebSocketServer } from 'ws'
import { listenOnLoopback } from '../shared/loopback'

const VIEWER = readFileSync(new URL('./viewer.html', import.meta.url))
const UNFRAMABLE = { 'x-frame-options': 'DENY', 'content-security-policy': "img-src 'none'; frame-ancestors 'none'" }
const VIDEO_FRAME = Buffer.alloc(256 * 1024)

type Right = { by: string; mayInput: boolean }

/** The daemon of one Space. A ticket can't be revoked, and its policy holds on calls and on the media socket. */
export class SpaceDaemon {
  readonly token = `token-${randomUUID()}`
  /** What reached the desktop, and what didn't for want of the right. */
  readonly inputs: { by: string; input: object }[] = []
  readonly refused: { by: string; input: object }[] = []
  /** Of every request. */
  readonly seen: Pick<IncomingMessage, 'url' | 'headers'>[] = []
  /** How long a screenshot's base64 is, by its longer side. Otherwise it is a short text. */
  screenshotLengths: Record<number, number> = {}
  url = ''
  private readonly rights = new Map<string, Right>([[this.token, { by: 'owner', mayInput: true }]])
  private readonly mediaRights = new Map<string, Right>()
  private readonly sockets = new WebSocketServer({ noServer: true })
  private readonly server = createServer((request, response) => void this.answer(request, response).catch(() => {}))

  constructor(readonly name: string) {
    this.server.on('upgrade', (request, socket, head) => this.attach(request, socket, head))
  }

  get viewers(): number {
    return this.sockets.clients.size
  }

  /** On a new port each time. */
  async start(): Promise<void> {
    const port = await listenOnLoopback(this.server)
    this.url = `http://127.0.0.1:${port}`
  }

  stop(): void {
    for (const socket of this.sockets.clients) socket.terminate()
    this.server.close().closeAllConnections()
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const { url = '', headers } = request
    this.seen.push({ url, headers })
    const body = await text(request)
    if (url.startsWith('/viewer/')) {
      return response.writeHead(200, { 'content-type': 'text/html', 'set-cookie': 'a=b', ...UNFRAMABLE }).end(VIEWER)
    }
    const right = this.rights.get(String(headers['x-cua-env-authorization']).replace('Bearer ', ''))
    if (!right) return response.writeHead(401).end('unauthenticated')
    const method = url.replace('/cua.env.v1.', '')
    if (method === 'StreamService/OpenMedia') return this.openMedia(right, request, response)
    const answer = this.call(method, JSON.parse(body), right)
    return answer ? response.end(JSON.stringify(answer)) : response.writeHead(403).end('permission denied')
  }

  private call(method: string, request: Record<string, never>, right: Right): object | undefined {
    if (method === 'ComputerService/Screenshot') {
      const { maxDimension: width = 0 } = request
      const length = this.screenshotLengths[width]
      const image = length ? 'A'.repeat(length) : btoa(`A picture of ${this.name}`)
      return { image, imageSize: { width, height: width / 2 }, screenshotId: 'shot-1' }
    }
    if (method !== 'SystemService/CreateViewerTicket') return this.take(request, right) ? {} : undefined
    if (right.by !== 'owner') return undefined
    const { ttl = '', policy = '', principal = { displayName: '' } } = request
    const ticket = `viewer-${randomUUID()}`
    this.rights.set(ticket, { by: principal.displayName, mayInput: policy.endsWith('ALLOW_ACTIVATION') })
    const expiresAt = new Date(Date.now() + 1000 * Number.parseInt(ttl, 10))
    return { ticket, expiresAt, viewerPath: `/viewer/#ticket=${ticket}` }
  }

  private take(input: object, { by, mayInput }: Right): boolean {
    this[mayInput ? 'inputs' : 'refused'].push({ by, input })
    for (const socket of this.sockets.clients) this.draw(socket)
    return mayInput
  }

  /** In gRPC-Web: a message with a number in field 1 and the ticket in field 2, then a trailer. */
  private openMedia(right: Right, { headers }: IncomingMessage, response: ServerResponse): void {
    const ticket = `media-${randomUUID()}`
    this.mediaRights.set(ticket, right)
    const frame = (flag: number, bytes: number[]) => Buffer.from([flag, 0, 0, 0, bytes.length, ...bytes])
    const message = [0x08, 0x2a, 0x12, ticket.length, ...Buffer.from(ticket)]
    const body = Buffer.concat([frame(0, message), frame(0x80, [...Buffer.from('grpc-status:0')])])
    const isPacked = headers['accept-encoding']?.includes('gzip')
    response.writeHead(200, {
      'content-type': 'application/grpc-web+proto',
      ...(isPacked && { 'content-encoding': 'gzip' }),
    })
    response.end(isPacked ? gzipSync(body) : body)
  }

  private attach(request: IncomingMessage, connection: Duplex, head: Buffer): void {
    const [ticket = ''] = /media-[\w-]{36}/.exec(`${request.url} ${request.headers['sec-websocket-protocol']}`) ?? []
    const right = this.mediaRights.get(ticket)
    if (!right) return void connection.end('HTTP/1.1 401 Unauthorized\r\n\r\n')
    this.sockets.handleUpgrade(request, connection, head, (socket) => {
      socket.on('error', () => {})
      socket.on('message', (data) => {
        const { videoFrames, ...input } = JSON.parse(String(data))
        if (videoFrames === undefined) return this.take(input, right)
        for (let sent = 0; sent < videoFrames; sent++) socket.send(VIDEO_FRAME)
        this.draw(socket)
      })
      this.draw(socket)
    })
  }

  private draw(socket: WebSocket): void {
    socket.send(JSON.stringify({ name: this.name, inputs: this.inputs.length }))
  }
}
