'use node'

import { guardedRequest, isPublicAddress, type MayConnect, readStart } from '../node/guardedRequest'

const TIME_LIMIT_MS = 5_000
const MAX_REDIRECTS = 4
const HEADERS = { 'user-agent': 'VarloRoda-LinkPreview', accept: 'text/html, image/*' }

export type Fetched = { url: string; contentType: string; bytes: Uint8Array<ArrayBuffer>; isWhole: boolean }

/** The first megabyte at an address that anyone may have written. */
export async function fetchPublic(address: string, mayConnect: MayConnect = isPublicAddress): Promise<Fetched> {
  const signal = AbortSignal.timeout(TIME_LIMIT_MS)
  let url = new URL(address)
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await guardedRequest(url, mayConnect, { headers: HEADERS, signal })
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
