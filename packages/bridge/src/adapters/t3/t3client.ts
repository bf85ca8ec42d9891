/*
 * Talks to T3 Code over HTTP: it exchanges a pairing token for a session and a session for a
 * socket ticket. Both go through `post`, and failures surface as `T3Error`, whose reason tells
 * callers whether to pair again or try later.
 */
import { messageOf } from '@varlo/protocol/messageOf'
import { number, record, text } from './readers'

export const T3_SCOPES = ['orchestration:read', 'orchestration:operate']
export const T3_CLIENT_LABEL = 'Varlo Roda bridge'
export const T3_PROTOCOL = '2'

const POST_TIMEOUT_MS = 15_000

/** Only `url`, `token` and `expiresAt` are saved. */
export type T3Session = { url: string; token: string; scope?: string; expiresIn?: number; expiresAt?: number }

/** `t3_auth`: pair again. `t3_unavailable`: it may come back. `rpc`: it answered, and refused. */
type T3ErrorReason = 't3_auth' | 't3_unavailable' | 'rpc'

export class T3Error extends Error {
  override name = 'T3Error'

  constructor(
    readonly reason: T3ErrorReason,
    message: string,
    /** T3 Code's own name for the failure. */
    readonly tag?: string,
  ) {
    super(message)
  }
}

export function isT3Error(error: unknown, reason: T3ErrorReason): boolean {
  return error instanceof T3Error && error.reason === reason
}

export function isRefusedStatus(status: number): boolean {
  return status === 401 || status === 403
}

/** A base with a path keeps it. */
export function t3Address(base: string, path: string): URL {
  // `URL` replaces the last segment of a base without a closing slash. With base path `/t3`,
  // `oauth/token` gives `/t3/oauth/token`; without the added slash it would give `/oauth/token`.
  // Paths passed in must not start with a slash, which would drop the base's path.
  return new URL(path, base.endsWith('/') ? base : `${base}/`)
}

/**
 * `now` is taken before the request, so the computed expiry comes slightly early rather than late.
 * With `now` at 1,000,000 ms and 3600 seconds granted, `expiresAt` is 4,600,000.
 */
export async function exchangePairingToken(url: string, pairingToken: string, now = Date.now()): Promise<T3Session> {
  const response = await post(t3Address(url, 'oauth/token'), {
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({
      grant_type: 'urn:ietf:params:oauth:grant-type:token-exchange',
      subject_token: pairingToken,
      subject_token_type: 'urn:t3:params:oauth:token-type:environment-bootstrap',
      requested_token_type: 'urn:ietf:params:oauth:token-type:access_token',
      scope: T3_SCOPES.join(' '),
      client_label: T3_CLIENT_LABEL,
      client_device_type: 'bot',
    }),
  })
  if (!response.ok) throw await failure(response, 'Pairing with T3 Code')
  const readGrant = record({ token_type: text, access_token: text, scope: text, expires_in: number })
  const { token_type: type, access_token: token, scope, expires_in: expiresIn } = readGrant(await jsonOf(response))
  // An unreadable body also ends here, because all its fields read as undefined.
  if (type !== 'Bearer' || !token) {
    throw new T3Error('t3_auth', `T3 Code issued a ${type} token; the bridge needs a Bearer one.`)
  }
  return { url, token, scope, expiresIn, expiresAt: expiresIn === undefined ? undefined : now + expiresIn * 1000 }
}

export async function socketTicket({ url, token }: T3Session): Promise<string> {
  const ask = (path: string) => post(t3Address(url, path), { headers: { authorization: `Bearer ${token}` } })
  let response = await ask('api/auth/websocket-ticket/rpc')
  // Only a 404 leads to the second path. Any other failure, such as a 401, is reported from the
  // first.
  if (response.status === 404) response = await ask('api/auth/websocket-ticket')
  if (!response.ok) throw await failure(response, 'Getting a T3 Code socket ticket')
  return record({ ticket: text })(await jsonOf(response)).ticket ?? ''
}

async function post(url: URL, init: RequestInit): Promise<Response> {
  try {
    // `fetch` rejects on network errors and on the timeout, but not on HTTP error codes, so
    // callers must check `ok` themselves.
    return await fetch(url, { ...init, method: 'POST', signal: AbortSignal.timeout(POST_TIMEOUT_MS) })
  } catch (error) {
    throw new T3Error('t3_unavailable', `T3 Code isn't reachable at ${url}: ${messageOf(error)}`)
  }
}

async function failure(response: Response, what: string): Promise<T3Error> {
  // A body that can't be read mustn't hide the HTTP failure itself. The cut keeps a long error
  // page out of the message.
  const body = (await response.text().catch(() => '')).slice(0, 300)
  const reason = isRefusedStatus(response.status) ? 't3_auth' : 't3_unavailable'
  return new T3Error(reason, `${what} failed with HTTP ${response.status}${body && `: ${body}`}`)
}

function jsonOf(response: Response): Promise<unknown> {
  // Invalid JSON becomes undefined, which the `record` readers take as a record without fields.
  return response.json().catch(() => undefined)
}
