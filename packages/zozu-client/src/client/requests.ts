import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import { networkError, ZozuApiError } from '../errors'

export type Fetch = (address: string | URL, request?: RequestInit) => Promise<Response>

export interface Answer {
  status: number
  isOk: boolean
  text: string
  /** Nothing when the text isn't JSON. */
  body: unknown
}

/** Any answer is given back, whatever its status. Getting none fails with `failure` and the reason. */
export async function send(fetch: Fetch, address: string, request: RequestInit, failure: string): Promise<Answer> {
  try {
    const response = await fetch(address, request)
    const text = await response.text()
    return { status: response.status, isOk: response.ok, text, body: parseJson(text) }
  } catch (error) {
    throw networkError(failure, error)
  }
}

export function refusalIn({ status, body }: Answer): ZozuApiError | undefined {
  if (!isRecord(body) || !isRecord(body.error) || typeof body.error.code !== 'string') return undefined
  return new ZozuApiError(body.error.code, status, String(body.error.message ?? body.error.code))
}
