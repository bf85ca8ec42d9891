import { once } from 'node:events'
import { get } from 'node:http'
import { connect, createServer, type Socket } from 'node:net'
import { isRecord } from '@varlo/protocol/isRecord'
import { isSpaceViewPath } from '@varlo/protocol/spaceViewPath'
import { joinSockets } from '../connections/joinSockets'

const MOST_ADDRESSES = 8
const PROBE_MS = 1500

export interface Forward {
  /** The gateway's address, on a port of this computer. */
  url: string
  close(): Promise<void>
}

export async function firstReachable(addresses: string[], timeoutMs = PROBE_MS): Promise<string | undefined> {
  for (const address of addresses.slice(0, MOST_ADDRESSES)) {
    const url = URL.canParse(address) ? new URL(address) : undefined
    const isView = url?.protocol === 'http:' && isSpaceViewPath(url.pathname + url.search)
    if (isView && (await servesView(url, timeoutMs))) return address
  }
  return undefined
}

export async function forwardSpaceView(address: string): Promise<Forward> {
  const url = new URL(address)
  if (url.protocol !== 'http:') throw new Error('A Space gateway is reached over http.')
  const gateway = { ...placeOf(url), noDelay: true }
  const sockets = new Set<Socket>()
  const server = createServer({ noDelay: true }, (client) => {
    const upstream = connect(gateway)
    for (const socket of [client, upstream]) {
      sockets.add(socket)
      socket.on('close', () => sockets.delete(socket))
    }
    joinSockets(client, upstream)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const listening = server.address()
  url.host = `127.0.0.1:${isRecord(listening) && listening.port}`
  return {
    url: url.href,
    close() {
      for (const socket of sockets) socket.destroy()
      return new Promise((resolve) => server.close(() => resolve()))
    },
  }
}

/** An answer alone isn't enough: another bridge's gateway may listen on the same port, and knows nothing of this view. */
function servesView(url: URL, timeout: number): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = get({ ...placeOf(url), path: url.pathname + url.search, timeout, agent: false }, (answer) => {
      resolve(answer.statusCode === 200)
      // The rest may never end.
      answer.on('error', () => {}).destroy()
    })
    probe.on('timeout', () => probe.destroy()).on('error', () => resolve(false))
  })
}

function placeOf({ hostname, port }: URL) {
  return { host: hostname.replace(/^\[|\]$/g, ''), port: Number(port || 80) }
}
