import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import { judgeCallback, sendPage } from './callback'
import { type Issuer, type IssuerTokens, oauthFailure, signInError } from './issuer'

const TIMEOUT_MS = 600_000

export interface BrowserFlowOptions {
  say(text: string): void
  /** Without it the link is only printed. */
  openBrowser?(link: string): Promise<void>
  timeoutMs?: number
}

/** The authorization code flow with PKCE, redirected to a port of this computer. */
export async function signInWithBrowser(issuer: Issuer, options: BrowserFlowOptions): Promise<IssuerTokens> {
  const [verifier, state] = [randomText(), randomText()]
  const server = createServer().listen(0, '127.0.0.1')
  try {
    await once(server, 'listening')
    const redirect = `http://127.0.0.1:${portOf(server)}/callback`
    const code = waitForCode(server, { state, issuer: issuer.issuer }, options.timeoutMs ?? TIMEOUT_MS)
    showLink(authorizationLink(issuer, { redirect, state, verifier }), options)
    const answer = await issuer.post(issuer.tokenEndpoint, {
      grant_type: 'authorization_code',
      code: await code,
      redirect_uri: redirect,
      client_id: issuer.clientId,
      code_verifier: verifier,
    })
    if (answer.status !== 200) throw oauthFailure('Getting the sign-in from Clerk', answer)
    return answer.body
  } finally {
    server.close()
    server.closeAllConnections()
  }
}

function randomText(): string {
  return randomBytes(32).toString('base64url')
}

function portOf(server: Server): number | undefined {
  const address = server.address()
  return typeof address === 'object' ? address?.port : undefined
}

function waitForCode(server: Server, expected: { state: string; issuer: string }, timeoutMs: number): Promise<string> {
  return new Promise((resolve, reject) => {
    const timeOut = () => reject(signInError('timeout', 'Sign-in timed out after 10 minutes. Run `varlo login` again.'))
    const timer = setTimeout(timeOut, timeoutMs)
    server.on('close', () => clearTimeout(timer))
    server.on('request', (request, response) => {
      const { status, text, code, failure } = judgeCallback(request.url ?? '', expected)
      // Going on closes the server, so the page must be out first.
      response.on('close', () => {
        if (failure) reject(failure)
        if (code) resolve(code)
      })
      sendPage(response, status, text)
    })
  })
}

function authorizationLink(
  issuer: Issuer,
  { redirect, state, verifier }: Record<'redirect' | 'state' | 'verifier', string>,
) {
  const link = new URL(issuer.authorizationEndpoint)
  const fields = {
    response_type: 'code',
    client_id: issuer.clientId,
    redirect_uri: redirect,
    scope: issuer.scopes,
    state,
    nonce: issuer.nonce,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
  }
  for (const [name, value] of Object.entries(fields)) link.searchParams.set(name, value)
  return link.href
}

function showLink(link: string, { say, openBrowser }: BrowserFlowOptions): void {
  const invitation = openBrowser
    ? "Opening your browser to sign in to Varlo Roda. If it doesn't open, go to:"
    : 'Open this link in a browser on this computer to sign in to Varlo Roda:'
  say(`${invitation}\n  ${link}\n`)
  openBrowser?.(link).catch(() => {})
}
