'use node'

import { lookup } from 'node:dns'
import { get as getHttp, type IncomingMessage } from 'node:http'
import { get as getHttps } from 'node:https'
import { BlockList, isIP, type LookupFunction } from 'node:net'

const TIME_LIMIT_MS = 5_000
const MAX_BYTES = 1_048_576
const MAX_REDIRECTS = 4

const NOT_PUBLIC_V4 = subnets('ipv4', [
  ...['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12'],
  ...['192.0.0.0/24', '192.0.2.0/24', '192.88.99.0/24', '192.168.0.0/16', '198.18.0.0/15', '198.51.100.0/24'],
  ...['203.0.113.0/24', '224.0.0.0/3'],
])
const GLOBAL_V6 = subnets('ipv6', ['2000::/3'])
// Among them the tunnels, whose addresses may wrap a private IPv4 address.
const NOT_PUBLIC_V6 = subnets('ipv6', ['2001::/23', '2001:db8::/32', '2002::/16'])

export type Fetched = { url: string; contentType: string; bytes: Uint8Array<ArrayBuffer>; isWhole: boolean }

type MayConnect = (address: string) => boolean

/**
 * The first megabyte at an address that anyone may have written. `fetch` won't do: only the look-up that the
 * connection itself makes tells where a name really leads, and every redirect must be judged anew.
 */
export async function fetchPublic(address: string, mayConnect: MayConnect = isPublicAddress): Promise<Fetched> {
  const signal = AbortSignal.timeout(TIME_LIMIT_MS)
  let url = new URL(address)
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await request(url, mayConnect, signal)
    const { statusCode = 0, headers } = response
    if (statusCode === 200) {
      return { url: url.href, contentType: headers['content-type'] ?? '', ...(await readStart(response)) }
    }
    response.destroy()
    if (statusCode < 300 || statusCode > 399 || !headers.location) throw new Error(`Answered ${statusCode}.`)
    url = new URL(headers.location, url)
  }
  throw new Error('Too many redirects.')
}

export function isPublicAddress(address: string): boolean {
  if (isIP(address) === 4) return !NOT_PUBLIC_V4.check(address, 'ipv4')
  return GLOBAL_V6.check(address, 'ipv6') && !NOT_PUBLIC_V6.check(address, 'ipv6')
}

function request(url: URL, mayConnect: MayConnect, signal: AbortSignal): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    // An address written as numbers is never looked up.
    const host = url.hostname.replace(/^\[|\]$/g, '')
    if (isIP(host) && !mayConnect(host)) return reject(notPublic())
    const get = url.protocol === 'https:' ? getHttps : getHttp
    const headers = { 'user-agent': 'VarloRoda-LinkPreview', accept: 'text/html, image/*' }
    get(url, { headers, signal, agent: false, lookup: guardedLookup(mayConnect) }, resolve).on('error', reject)
  })
}

function guardedLookup(mayConnect: MayConnect): LookupFunction {
  return (hostname, options, answer) =>
    lookup(hostname, { ...options, all: true }, (error, found) => {
      const first = found?.[0]
      if (!first || !found.every(({ address }) => mayConnect(address))) return answer(error ?? notPublic(), [])
      return options.all ? answer(null, found) : answer(null, first.address, first.family)
    })
}

async function readStart(response: IncomingMessage): Promise<Pick<Fetched, 'bytes' | 'isWhole'>> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response) {
    chunks.push(chunk)
    size += chunk.length
    if (size > MAX_BYTES) break
  }
  return { bytes: new Uint8Array(Buffer.concat(chunks, Math.min(size, MAX_BYTES))), isWhole: size <= MAX_BYTES }
}

function notPublic(): Error {
  return new Error('Not a public address.')
}

function subnets(family: 'ipv4' | 'ipv6', ranges: string[]): BlockList {
  const list = new BlockList()
  for (const [network = '', bits] of ranges.map((range) => range.split('/'))) {
    list.addSubnet(network, Number(bits), family)
  }
  return list
}
