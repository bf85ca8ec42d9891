import { isRecord } from '@varlo/protocol/isRecord'
import { createLocalJWKSet, type JWK, type JWTPayload } from 'jose'
import { MINUTE_MS } from '../../lib/durations'
import type { Account } from '../people/people'

const KEYS_KEPT_MS = 5 * MINUTE_MS

// Lives as long as the runtime keeps this module, which spares a connector's calls two requests each.
const knownKeys = new Map<string, { keys: JWK[]; readAt: number }>()

/** What the sign-in service signs with. Keys that were read lately serve only a token that names one of them. */
export async function issuerKeys(issuer: string, keyId?: string) {
  const known = knownKeys.get(issuer)
  const isFresh = known && Date.now() - known.readAt < KEYS_KEPT_MS
  if (isFresh && keyId && known.keys.some(({ kid }) => kid === keyId)) return createLocalJWKSet(known)
  const metadata = await fetchRecord(`${issuer.replace(/\/$/, '')}/.well-known/openid-configuration`)
  const answer = await fetchRecord(String(metadata.jwks_uri))
  const keys = Array.isArray(answer.keys) ? answer.keys : []
  knownKeys.set(issuer, { keys, readAt: Date.now() })
  return createLocalJWKSet({ keys })
}

export function accountOf(claims: JWTPayload): Account {
  return {
    authId: `${claims.iss}|${claims.sub}`,
    name: textClaim(claims.name),
    email: textClaim(claims.email),
    emailVerified: claims.email_verified === true,
    avatarUrl: textClaim(claims.picture),
  }
}

export function textClaim(claim: unknown): string | undefined {
  return typeof claim === 'string' ? claim : undefined
}

async function fetchRecord(url: string): Promise<Record<string, unknown>> {
  const response = await fetch(url)
  const body: unknown = response.ok && (await response.json())
  if (!isRecord(body)) throw new Error(`The sign-in service answered ${response.status} without an object.`)
  return body
}
