import { createHash, randomUUID } from 'node:crypto'
import { exportJWK, generateKeyPair, SignJWT } from 'jose'

export const CLIENT_ID = 'varlo-command-line'
const KEY_ID = 'stand-in'

type Person = { name: string; email: string }

export interface Reply {
  status?: number
  json?: object
  location?: string
}

/** What a test may change between sign-ins. */
export interface Behaviour {
  /** Who sits at the browser; without one, sign-ins are denied. */
  person?: Person
  /** Errors that the next polls of a device get, before the person has answered. */
  pollErrors: string[]
  /** Claims and metadata that replace the right ones. */
  claims: object
  metadata: object
}

type Fields = Record<string, string | undefined>

/** The rules of an OAuth authorization server with one public client. */
export async function createAuthority(url: string) {
  const behaviour: Behaviour = { pollErrors: [], claims: {}, metadata: {} }
  const { privateKey, publicKey } = await generateKeyPair('RS256')
  const requests = new Map<string | undefined, Fields>()
  const liveTokens = new Set<string | undefined>()
  const revoked: unknown[] = []
  const failure = (error: string): Reply => ({ status: 400, json: { error } })

  function remember(request: Fields): string {
    const code = randomUUID()
    requests.set(code, request)
    return code
  }

  function metadata(): Reply {
    const endpoints = {
      authorization_endpoint: `${url}/authorize`,
      token_endpoint: `${url}/token`,
      device_authorization_endpoint: `${url}/device`,
      revocation_endpoint: `${url}/revoke`,
      jwks_uri: `${url}/keys`,
    }
    return { json: { issuer: url, ...endpoints, ...behaviour.metadata } }
  }

  function authorize(request: Fields): Reply {
    if (request.response_type !== 'code' || request.code_challenge_method !== 'S256') return failure('invalid_request')
    const outcome = behaviour.person ? `code=${remember(request)}` : 'error=access_denied'
    return { status: 302, location: `${request.redirect_uri}?${outcome}&state=${request.state}&iss=${url}` }
  }

  async function token(form: Fields): Promise<Reply> {
    const code = form.code ?? form.device_code
    const request = requests.get(code)
    if (!request || !isProven(form, request)) return failure('invalid_grant')
    const notYet = form.device_code && behaviour.pollErrors.shift()
    if (notYet) return failure(notYet)
    requests.delete(code)
    if (!behaviour.person) return failure('access_denied')
    const { name, email } = behaviour.person
    const claims = { iss: url, aud: CLIENT_ID, sub: email, name, email, email_verified: true, nonce: request.nonce }
    const idToken = new SignJWT({ ...claims, ...behaviour.claims }).setProtectedHeader({ alg: 'RS256' })
    const tokens = { access_token: randomUUID(), refresh_token: randomUUID() }
    for (const issued of Object.values(tokens)) liveTokens.add(issued)
    return { json: { ...tokens, id_token: await idToken.setExpirationTime('5m').sign(privateKey) } }
  }

  const forClient = (route: (fields: Fields) => Reply | Promise<Reply>) => (fields: Fields) =>
    fields.client_id === CLIENT_ID ? route(fields) : failure('invalid_client')

  const routes: Record<string, (fields: Fields) => Reply | Promise<Reply>> = {
    'GET /.well-known/oauth-authorization-server': metadata,
    'GET /.well-known/openid-configuration': metadata,
    'GET /keys': async () => ({ json: { keys: [{ ...(await exportJWK(publicKey)), kid: KEY_ID }] } }),
    'GET /authorize': forClient(authorize),
    'POST /token': forClient(token),
    'POST /device': forClient((request) => ({
      json: {
        device_code: remember(request),
        user_code: 'WDJB-MJHT',
        verification_uri: `${url}/activate`,
        interval: 0,
      },
    })),
    'POST /revoke': forClient((form) => {
      if (liveTokens.delete(form.token)) revoked.push(form.token_type_hint)
      return { json: {} }
    }),
  }

  /** What a hosted assistant holds once a person has signed it in for `resource`. */
  function connectorToken(
    person: Person,
    resource: string,
    client: { id: string; name?: string },
    claims: object = {},
  ) {
    const about = { iss: url, aud: resource, sub: person.email, client_id: client.id, client_name: client.name }
    const iat = Math.floor(Date.now() / 1000)
    const token = new SignJWT({ ...about, iat, exp: iat + 3600, ...claims })
    return token.setProtectedHeader({ alg: 'RS256', typ: 'at+jwt', kid: KEY_ID }).sign(privateKey)
  }

  return { behaviour, revoked, routes, connectorToken }
}

function isProven(form: Fields, request: Fields): boolean {
  if (!request.code_challenge) return form.grant_type === 'urn:ietf:params:oauth:grant-type:device_code'
  const challenge = createHash('sha256').update(String(form.code_verifier)).digest('base64url')
  const isSameRequest = challenge === request.code_challenge && form.redirect_uri === request.redirect_uri
  return form.grant_type === 'authorization_code' && isSameRequest
}
