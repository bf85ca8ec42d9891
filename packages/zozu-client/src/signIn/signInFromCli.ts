import { isRecord } from '@varlo/protocol/isRecord'
import { fitsLoosely } from '@varlo/protocol/shapes'
import { type GenericValidator, type Infer, v } from 'convex/values'
import { requireSecureUrl } from '../client/addresses'
import { type Fetch, refusalIn, send } from '../client/requests'
import { badResponse, ZozuApiError } from '../errors'
import { type BrowserFlowOptions, signInWithBrowser } from './browserFlow'
import { type DeviceFlowOptions, signInWithCode } from './deviceFlow'
import { discoverIssuer, revokeTokens } from './issuer'

export interface SignInOptions extends BrowserFlowOptions, DeviceFlowOptions {
  url: string
  fetch: Fetch
  /** What the room calls this sign-in. */
  name: string
  method: 'browser' | 'device'
}

const vStart = v.object({ issuer: v.string(), clientId: v.string(), scopes: v.string(), nonce: v.string() })

const vSignedIn = v.object({
  token: v.string(),
  person: v.object({ name: v.string(), email: v.optional(v.string()) }),
  signInId: v.string(),
  expiresAt: v.number(),
})

export type SignedIn = Infer<typeof vSignedIn>

/** The issuer's ID token goes to the room once; after that the command line holds only the room's own token. */
export async function signInFromCli(options: SignInOptions): Promise<SignedIn> {
  requireSecureUrl(options.url)
  const issuer = await discoverIssuer(options.fetch, await askRoom(options, '/api/v1/cli-sign-in', {}, vStart))
  const tokens = await (options.method === 'device' ? signInWithCode : signInWithBrowser)(issuer, options)
  try {
    if (typeof tokens.id_token !== 'string') {
      throw badResponse("Clerk returned no ID token. The command line's OAuth application needs the openid scope.", 0)
    }
    const proof = { idToken: tokens.id_token, name: options.name }
    return await askRoom(options, '/api/v1/cli-sign-in/token', proof, vSignedIn)
  } finally {
    await revokeTokens(issuer, tokens)
  }
}

async function askRoom<Shape extends GenericValidator>(
  { fetch, url }: SignInOptions,
  path: string,
  args: object,
  shape: Shape,
): Promise<Infer<Shape>> {
  const request = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(args) }
  const answer = await send(fetch, url + path, request, `Could not reach ${url}`)
  const { body, status } = answer
  if (isRecord(body) && body.ok === true && fitsLoosely(shape, body.result)) return body.result
  const refusal = refusalIn(answer)
  if (refusal) throw refusal
  if (status !== 404) throw badResponse(`HTTP ${status} from ${url}${path}.`, status)
  const advice = 'update its deployment, or use an agent key (varlo login --key).'
  throw new ZozuApiError('not_found', status, `${url} doesn't offer command-line sign-in: ${advice}`)
}
