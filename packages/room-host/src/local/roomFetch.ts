import { type IncomingMessage, request as startRequest } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream as NodeStream } from 'node:stream/web'
import { RoomAgent } from './connections'

const STATUSES_WITHOUT_BODY = [204, 205, 304]

type Fetch = (address: string | URL, request?: RequestInit) => Promise<Response>

/**
 * `fetch` for rooms. One on this computer is reached through Node's older client, which lets us look who answers there.
 * It also costs less: `fetch` compiles a parser in every process, which makes a command that only asks the room one
 * thing take half as long again.
 */
export function fetchFromRooms(dataFolder?: string): Fetch {
  const agent = new RoomAgent(dataFolder)
  return (address, options = {}) => {
    if (!String(address).startsWith('http:')) return fetch(address, options)
    const { method, body, signal } = options
    const headers = Object.fromEntries(new Headers(options.headers))
    return new Promise((resolve, reject) => {
      const asking = startRequest(address, { method, headers, agent, signal: signal ?? undefined })
      asking.on('response', (answer) => resolve(responseOf(answer))).on('error', reject)
      if (body instanceof ReadableStream) pipeline(Readable.fromWeb(body as NodeStream), asking).catch(reject)
      else asking.end(body)
    })
  }
}

export const roomFetch = fetchFromRooms()

function responseOf(answer: IncomingMessage): Response {
  const { statusCode: status = 0, headers } = answer
  const body = STATUSES_WITHOUT_BODY.includes(status) ? null : (Readable.toWeb(answer) as ReadableStream)
  return new Response(body, { status, headers: headers as Record<string, string> })
}
