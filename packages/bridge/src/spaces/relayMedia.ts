import type { IncomingMessage } from 'node:http'
import { connect, isIP, type Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { connect as connectSecurely } from 'node:tls'
import { CLIENT_CREDENTIALS, type Resolved } from './gatewayRoute'

const UPGRADE_ANSWER_MS = 10_000
const UPGRADE_ANSWER_LIMIT = 16_384
const TICKET_PROTOCOL = /^(?:cua|rcdp\.v2)\.ticket\.(.*)$/

/** Joins a client to the daemon's media socket. From then on nothing that passes is looked at. */
export function relayMedia(resolved: Resolved, request: IncomingMessage, client: Duplex, sentAhead: Buffer) {
  const { route, upstream } = resolved
  const tickets = presentedTickets(request, upstream)
  const areOwn = tickets.length > 0 && tickets.every((ticket) => route.mediaTickets.has(ticket))
  if (!areOwn) return refuseUpgrade(client, '403 Forbidden')

  route.track(client.pause())
  const daemon = connectTo(upstream)
  route.track(daemon)
  const giveUp = (status: string) => {
    refuseUpgrade(client, status)
    daemon.destroy()
  }
  const timer = setTimeout(giveUp, UPGRADE_ANSWER_MS, '504 Gateway Timeout')
  client.on('close', () => daemon.destroy())
  daemon.on('error', () => {})
  daemon.on('close', () => {
    clearTimeout(timer)
    // A refusal, or the daemon's last words, may still be on their way out.
    client.end(() => client.destroy())
  })
  daemon.write(requestHead(resolved, request), 'latin1')

  let received = Buffer.alloc(0)
  daemon.on('data', function collect(chunk: Buffer) {
    received = Buffer.concat([received, chunk])
    const headBytes = received.indexOf('\r\n\r\n')
    if ((headBytes < 0 ? received.length : headBytes) > UPGRADE_ANSWER_LIMIT) return giveUp('502 Bad Gateway')
    if (headBytes < 0) return
    clearTimeout(timer)
    daemon.off('data', collect)
    const [, code, reason = ''] = /^HTTP\/1\.1 (\d{3})(.*)/.exec(received.toString('latin1', 0, headBytes)) ?? []
    if (code !== '101') return giveUp(code ? `${code} ${reason.trim() || 'Refused'}` : '502 Bad Gateway')
    client.write(received)
    daemon.write(sentAhead)
    daemon.pipe(client).pipe(daemon)
  })
}

export function refuseUpgrade(client: Duplex, status: string): void {
  client.end(`HTTP/1.1 ${status}\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`, () => client.destroy())
}

function presentedTickets({ headers }: IncomingMessage, upstream: URL): string[] {
  const protocols = headers['sec-websocket-protocol']?.split(',') ?? []
  const inProtocols = protocols.flatMap((protocol) => TICKET_PROTOCOL.exec(protocol.trim())?.[1] ?? [])
  return [...upstream.searchParams.getAll('ticket'), ...inProtocols]
}

function connectTo({ protocol, hostname, port }: URL): Socket {
  const host = hostname.replace(/^\[|\]$/g, '')
  if (protocol !== 'https:') return connect({ host, port: Number(port || 80) }).setNoDelay()
  return connectSecurely({ host, port: Number(port || 443), servername: isIP(host) ? undefined : host }).setNoDelay()
}

function requestHead({ route, upstream }: Resolved, { rawHeaders }: IncomingMessage): string {
  const sent = rawHeaders.flatMap((name, at) =>
    at % 2 === 0 && !CLIENT_CREDENTIALS.includes(name.toLowerCase()) ? [[name, rawHeaders[at + 1]]] : [],
  )
  const headers = [['host', upstream.host], ...sent, ...Object.entries(route.credentials)]
  const lines = [`GET ${upstream.pathname}${upstream.search} HTTP/1.1`, ...headers.map((pair) => pair.join(': '))]
  return `${lines.join('\r\n')}\r\n\r\n`
}
