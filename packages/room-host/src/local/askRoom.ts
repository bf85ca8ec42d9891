import { request } from 'node:http'
import { json } from 'node:stream/consumers'
import { isRecord } from '@varlo/protocol/isRecord'

type Question = { timeoutMs: number; authorization?: string; body?: object }

/** One JSON request to the room. Not `fetch`: loading that costs a short-lived program more than all it does. */
export function askRoom(address: string, { timeoutMs, authorization, body }: Question) {
  const method = body ? 'POST' : 'GET'
  const headers = authorization ? { authorization } : {}
  return new Promise<Record<string, unknown>>((resolve, reject) => {
    request(address, { method, headers, agent: false, signal: AbortSignal.timeout(timeoutMs) }, (response) => {
      json(response).then((answer) => resolve(isRecord(answer) ? answer : {}), reject)
    })
      .on('error', reject)
      .end(body && JSON.stringify(body))
  })
}
