'use node'

import { lookup } from 'node:dns'
import { type IncomingMessage, request as requestHttp } from 'node:http'
import { request as requestHttps } from 'node:https'
import { BlockList, isIP, type LookupFunction } from 'node:net'

const MAX_BYTES = 1_048_576

const NOT_PUBLIC_V4 = subnets('ipv4', [
  ...['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12'],
  ...['192.0.0.0/24', '192.0.2.0/24', '192.88.99.0/24', '192.168.0.0/16', '198.18.0.0/15', '198.51.100.0/24'],
  ...['203.0.113.0/24', '224.0.0.0/3'],
])
const GLOBAL_V6 = subnets('ipv6', ['2000::/3'])
// Among them the tunnels, whose addresses may wrap a private IPv4 address.
const NOT_PUBLIC_V6 = subnets('ipv6', ['2001::/23', '2001:db8::/32', '2002::/16'])

export type MayConnect = (address: string) => boolean

export interface Outgoing {
  method?: string
  headers: Record<string, string>
  body?: string
  signal: AbortSignal
  /** Until then nothing of the request has left. */
  onConnected?: () => void
}

export class NotPublicError extends Error {
  override message = 'Not a public address.'
}

export function isPublicAddress(address: string): boolean {
  if (isIP(address) === 4) return !NOT_PUBLIC_V4.check(address, 'ipv4')
  return GLOBAL_V6.check(address, 'ipv6') && !NOT_PUBLIC_V6.check(address, 'ipv6')
}

/**
 * One request to an address that anyone may have written. `fetch` won't do: only the look-up that the connection
 * itself makes tells where a name really leads. It follows no redirect, since each must be judged anew.
 */
export function guardedRequest(url: URL, mayConnect: MayConnect, outgoing: Outgoing): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    // An address written as numbers is never looked up.
    const host = url.hostname.replace(/^\[|\]$/g, '')
    if (isIP(host) && !mayConnect(host)) return reject(new NotPublicError())
    const { body, onConnected = () => {}, ...options } = outgoing
    const [request, connected] =
      url.protocol === 'https:' ? ([requestHttps, 'secureConnect'] as const) : ([requestHttp, 'connect'] as const)
    request(url, { ...options, agent: false, lookup: guardedLookup(mayConnect) }, resolve)
      .on('socket', (socket) => socket.once(connected, onConnected))
      .on('error', reject)
      .end(body)
  })
}

/** The first megabyte of an answer. */
export async function readStart(response: IncomingMessage) {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response) {
    chunks.push(chunk)
    size += chunk.length
    if (size > MAX_BYTES) break
  }
  return { bytes: new Uint8Array(Buffer.concat(chunks, Math.min(size, MAX_BYTES))), isWhole: size <= MAX_BYTES }
}

function guardedLookup(mayConnect: MayConnect): LookupFunction {
  return (hostname, options, answer) =>
    lookup(hostname, { ...options, all: true }, (error, found) => {
      const first = found?.[0]
      const isAllowed = first && found.every(({ address }) => mayConnect(address))
      if (!isAllowed) return answer(error ?? new NotPublicError(), [])
      return options.all ? answer(null, found) : answer(null, first.address, first.family)
    })
}

function subnets(family: 'ipv4' | 'ipv6', ranges: string[]): BlockList {
  const list = new BlockList()
  for (const [network = '', bits] of ranges.map((range) => range.split('/'))) {
    list.addSubnet(network, Number(bits), family)
  }
  return list
}
