import { type RequestOptions, request } from 'node:http'
import { json } from 'node:stream/consumers'
import { isRecord } from '@varlo/protocol/isRecord'
import { ownersConnections } from './connections'
import { type OwnedRoom, readOwnerKey } from './dataFolder'

type Question = { timeoutMs: number; body?: object }

/** One JSON request to the room. Not `fetch`: loading that costs a short-lived program more than all it does. */
export function askRoom(address: string, question: Question): Promise<Record<string, unknown>> {
  return ask(address, question, { agent: false })
}

/** With the owner key, which goes to the room of that key and to no other program. */
export function askAsOwner(room: OwnedRoom, address: string, question: Question & { scheme?: 'Bearer' | 'Convex' }) {
  return ask(address, question, ownersRequest(room, question.scheme))
}

/** The options of any request that only the owner may make. */
export function ownersRequest(room: OwnedRoom, scheme = 'Bearer'): RequestOptions {
  const headers = { authorization: `${scheme} ${readOwnerKey(room)}` }
  return { headers, createConnection: ownersConnections(room) }
}

function ask(address: string, { timeoutMs, body }: Question, options: RequestOptions) {
  const method = body ? 'POST' : 'GET'
  return new Promise<Record<string, unknown>>((resolve, reject) => {
    request(address, { ...options, method, signal: AbortSignal.timeout(timeoutMs) }, (response) => {
      json(response).then((answer) => resolve(isRecord(answer) ? answer : {}), reject)
    })
      .on('error', reject)
      .end(body && JSON.stringify(body))
  })
}
