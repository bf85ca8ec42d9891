import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { networkInterfaces } from 'node:os'
import type { Duplex } from 'node:stream'
import { fieldsOf } from '@varlo/protocol/foreignValues'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { GatewayRoute, resolve } from './gatewayRoute'
import { refuseUpgrade, relayMedia } from './relayMedia'
import { answerPlainly, relayRequest } from './relayRequest'

const KEY_BYTES = 24
// 100.64.0.0/10, from which Tailscale gives addresses that only the same tailnet reaches.
const TAILNET = /^100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])\./

export function defaultGatewayHosts(interfaces = networkInterfaces()): string[] {
  const addresses = Object.values(interfaces).flatMap((entries) => entries ?? [])
  const inTailnet = addresses.filter(({ internal, address }) => !internal && TAILNET.test(address))
  return ['127.0.0.1', ...inTailnet.map(({ address }) => address)]
}

/** The one way by which viewers reach this computer's Spaces. Each view has a random key, and ends with it. */
export class SpaceGateway {
  private readonly routes = new Map<string, GatewayRoute>()
  private readonly listening: { server: Server; url: string }[] = []
  private readonly hosts: string[]
  private readonly port: number

  constructor({ hosts = defaultGatewayHosts(), port = 0 }: { hosts?: string[]; port?: number } = {}) {
    this.hosts = hosts
    this.port = port
  }

  baseUrls(): string[] {
    return this.listening.map(({ url }) => url)
  }

  async start(): Promise<string[]> {
    if (this.listening.length > 0) return this.baseUrls()
    let { port } = this
    for (const host of this.hosts) {
      port = await this.listen(host, port).catch((error) => {
        const isTaken = systemErrorCode(error) === 'EADDRINUSE' && port !== 0 && this.listening.length === 0
        return isTaken ? this.listen(host, 0) : port
      })
    }
    if (this.listening.length === 0) throw new Error('The Space gateway could not listen on any address.')
    return this.baseUrls()
  }

  open(daemonUrl: string, ticket?: string): string {
    const key = randomBytes(KEY_BYTES).toString('base64url')
    this.routes.set(key, new GatewayRoute(daemonUrl, ticket))
    return key
  }

  /** Video that is flowing goes on. */
  renew(key: string, ticket: string): boolean {
    const route = this.routes.get(key)
    if (route) route.ticket = ticket
    return route !== undefined
  }

  /** A ticket can't be revoked at Cua, and a socket outlives its ticket: only cutting the connections ends a view. */
  close(key: string): void {
    this.routes.get(key)?.cut()
    this.routes.delete(key)
  }

  has(key: string): boolean {
    return this.routes.has(key)
  }

  async stop(): Promise<void> {
    for (const key of this.routes.keys()) this.close(key)
    const closings = this.listening.splice(0).map(({ server }) => {
      server.close().closeAllConnections()
      return once(server, 'close')
    })
    await Promise.all(closings)
  }

  /** Gives the port that it got. */
  private async listen(host: string, wanted: number): Promise<number> {
    const server = createServer((request, response) => this.handle(request, response))
    server.on('upgrade', (request, client, sentAhead) => this.upgrade(request, client, sentAhead))
    await once(server.listen(wanted, host), 'listening')
    const port = Number(fieldsOf(server.address()).port)
    this.listening.push({ server, url: `http://${host.includes(':') ? `[${host}]` : host}:${port}` })
    return port
  }

  private handle(request: IncomingMessage, response: ServerResponse) {
    const resolved = resolve(this.routes, request, false)
    if (typeof resolved === 'number') {
      request.resume()
      return answerPlainly(response, resolved, resolved === 404 ? 'No such Space view.' : 'Bad path.')
    }
    try {
      relayRequest(resolved, request, response)
    } catch {
      // Node refuses to send some of what it takes in, and no viewer may end the bridge that way.
      answerPlainly(response, 502, "The Space didn't answer.")
    }
  }

  private upgrade(request: IncomingMessage, client: Duplex, sentAhead: Buffer): void {
    client.on('error', () => {})
    const resolved = resolve(this.routes, request, true)
    if (typeof resolved !== 'number') relayMedia(resolved, request, client, sentAhead)
    else refuseUpgrade(client, resolved === 404 ? '404 Not Found' : '400 Bad Request')
  }
}
