import { type IncomingMessage, request as startRequest } from 'node:http'
import { Readable } from 'node:stream'
import type { Fetch } from './requests'

const STATUSES_WITHOUT_BODY = [204, 205, 304]

/**
 * Reaches a room on this computer through Node's older client. `fetch` compiles a parser in every process, which makes a
 * command that only asks the room one thing take half as long again.
 */
export const quickFetch: Fetch = (address, options = {}) => {
  if (!String(address).startsWith('http:')) return fetch(address, options)
  const { method, headers, body, signal } = options
  return new Promise((resolve, reject) => {
    startRequest(address, { method, headers: Object.fromEntries(new Headers(headers)), signal: signal ?? undefined })
      .on('response', (answer) => resolve(responseOf(answer)))
      .on('error', reject)
      .end(body)
  })
}

function responseOf(answer: IncomingMessage): Response {
  const { statusCode: status = 0, headers } = answer
  const body = STATUSES_WITHOUT_BODY.includes(status) ? null : (Readable.toWeb(answer) as ReadableStream)
  return new Response(body, { status, headers: headers as Record<string, string> })
}
