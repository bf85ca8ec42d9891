import { isRecord } from '@varlo/protocol/isRecord'
import { type Fetch, send } from '../client/requests'
import { badResponse, ZozuApiError } from '../errors'

/** What the room says about where and how to sign in. */
export interface SignInStart {
  issuer: string
  clientId: string
  scopes: string
  nonce: string
}

export interface Issuer extends SignInStart {
  authorizationEndpoint: string
  tokenEndpoint: string
  deviceEndpoint?: string
  revocationEndpoint?: string
  post(endpoint: string, form: Record<string, string>): Promise<IssuerAnswer>
}

export interface IssuerAnswer {
  status: number
  body: Record<string, unknown>
}

export type IssuerTokens = IssuerAnswer['body']

export async function discoverIssuer(fetch: Fetch, start: SignInStart): Promise<Issuer> {
  const { status, body } = await ask(fetch, `${start.issuer}/.well-known/oauth-authorization-server`)
  const describesItself = status === 200 && body.issuer === start.issuer
  if (!describesItself || typeof body.authorization_endpoint !== 'string' || typeof body.token_endpoint !== 'string') {
    throw badResponse(`${start.issuer} didn't describe its sign-in endpoints.`, 0)
  }
  const secure = (endpoint: unknown) => {
    if (typeof endpoint === 'string' && URL.canParse(endpoint) && new URL(endpoint).protocol === 'https:')
      return endpoint
    throw badResponse(`${start.issuer} named an endpoint that isn't HTTPS: ${endpoint}`, 0)
  }
  return {
    ...start,
    authorizationEndpoint: secure(body.authorization_endpoint),
    tokenEndpoint: secure(body.token_endpoint),
    deviceEndpoint: body.device_authorization_endpoint ? secure(body.device_authorization_endpoint) : undefined,
    revocationEndpoint: body.revocation_endpoint ? secure(body.revocation_endpoint) : undefined,
    post: (endpoint, form) =>
      ask(fetch, endpoint, {
        method: 'POST',
        headers: { 'content-type': 'application/x-www-form-urlencoded' },
        body: new URLSearchParams(form).toString(),
      }),
  }
}

/** The command line keeps only the room's own token, so the issuer's must not outlive the sign-in. */
export async function revokeTokens(issuer: Issuer, tokens: IssuerTokens): Promise<void> {
  for (const kind of ['refresh_token', 'access_token']) {
    const token = tokens[kind]
    if (!issuer.revocationEndpoint || typeof token !== 'string') continue
    const form = { token, token_type_hint: kind, client_id: issuer.clientId }
    await issuer.post(issuer.revocationEndpoint, form).catch(() => {})
  }
}

export function oauthFailure(what: string, { body }: IssuerAnswer): ZozuApiError {
  const code = typeof body.error === 'string' ? body.error : 'bad_response'
  const description = typeof body.error_description === 'string' ? `: ${body.error_description}` : ''
  return signInError(code, `${what} failed (${code}${description}).`)
}

export function signInError(code: string, message: string): ZozuApiError {
  return new ZozuApiError(code, 0, message)
}

async function ask(fetch: Fetch, address: string, request: RequestInit = {}): Promise<IssuerAnswer> {
  const origin = URL.canParse(address) ? new URL(address).origin : address
  const { status, body } = await send(fetch, address, request, `Could not reach ${origin}`)
  return { status, body: isRecord(body) ? body : {} }
}
