import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { basename, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { serveAs } from '../shared/namedServer'
import { ENVIRONMENT, PROVIDER, sessionRecord } from './records'
import { widgetsFolder } from './widgets'

const HOST = 'clerk.example.test'

export const PUBLISHABLE_KEY = `pk_live_${btoa(`${HOST}$`)}`

/** One browser's standing with the service. */
interface Client {
  signIn?: { nonce: string; returnTo: string; isComplete: boolean }
}

/** `person` is whom the provider vouches for; `sessionToken` makes a token of theirs that the room accepts. */
export async function startClerk(person: { name: string; email: string }, sessionToken: () => Promise<string>) {
  const widgets = widgetsFolder()
  const clients = new Map<string, Client>()
  const userAgents = new Set<string>()

  const { browserSwitches } = await serveAs(HOST, async (request, response) => {
    const address = new URL(request.url ?? '', `https://${HOST}`)
    response.setHeader('access-control-allow-origin', request.headers.origin ?? '*')
    response.setHeader('access-control-allow-headers', 'authorization, content-type')
    response.setHeader('access-control-expose-headers', 'authorization')
    if (request.method === 'OPTIONS') return response.end()
    if (address.pathname.startsWith('/npm/')) {
      response.setHeader('content-type', 'text/javascript; charset=utf-8')
      return response.end(await readFile(join(widgets, basename(address.pathname))))
    }
    userAgents.add(request.headers['user-agent'] ?? '')
    const token = request.headers.authorization?.replace('Bearer ', '') || randomUUID()
    const client = clients.get(token) ?? {}
    clients.set(token, client)
    if (address.pathname !== '/v1/environment') response.setHeader('authorization', token)
    const body = await answer(client, request, address)
    response.writeHead(body ? 200 : 404, { 'content-type': 'application/json' }).end(JSON.stringify(body ?? {}))
  })

  async function answer(client: Client, request: IncomingMessage, { pathname, searchParams }: URL) {
    const form = new URLSearchParams(await text(request))
    if (pathname === '/v1/environment') return ENVIRONMENT
    if (pathname.endsWith('/tokens')) return { object: 'token', jwt: await sessionToken() }
    if (pathname === '/v1/client/sign_ins') {
      client.signIn = { nonce: randomUUID(), returnTo: form.get('redirect_url') ?? '', isComplete: false }
    }
    if (client.signIn?.nonce === searchParams.get('rotating_token_nonce')) client.signIn.isComplete = true
    if (searchParams.get('_method') === 'DELETE' || pathname.endsWith('/remove')) client.signIn = undefined

    const record = await clientRecord(client)
    if (pathname.startsWith('/v1/client/sign_ins')) return { response: signInRecord(client), client: record }
    if (pathname.endsWith('/touch')) return { response: record.sessions[0], client: record }
    return pathname.startsWith('/v1/client') ? { response: record, client: null } : undefined
  }

  async function clientRecord(client: Client) {
    const sessions = client.signIn?.isComplete ? [sessionRecord(person, await sessionToken())] : []
    const sign_in = sessions.length > 0 ? null : signInRecord(client)
    return { object: 'client', id: 'client_1', sessions, sign_in, last_active_session_id: sessions[0]?.id ?? null }
  }

  return {
    userAgents,
    browserSwitches,
    /** The person signs in on the provider's page. Gives the address that their browser is then sent to. */
    approve(providerPage: string): string {
      const nonce = new URL(providerPage).searchParams.get('state')
      const signIn = [...clients.values()].find((client) => client.signIn?.nonce === nonce)?.signIn
      if (!signIn) throw new Error('No sign-in has led to that page.')
      const back = new URL(signIn.returnTo)
      back.searchParams.set('rotating_token_nonce', signIn.nonce)
      return back.href
    },
  }
}

function signInRecord({ signIn }: Client) {
  if (!signIn) return null
  return {
    object: 'sign_in_attempt',
    id: 'sia_1',
    status: signIn.isComplete ? 'complete' : 'needs_identifier',
    created_session_id: signIn.isComplete ? 'sess_1' : null,
    first_factor_verification: {
      strategy: PROVIDER,
      status: signIn.isComplete ? 'verified' : 'unverified',
      external_verification_redirect_url: `https://provider.example.test/authorize?state=${signIn.nonce}`,
    },
  }
}
