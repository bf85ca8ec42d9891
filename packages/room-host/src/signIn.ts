import { createHash, createPrivateKey, createPublicKey, type KeyObject, randomUUID } from 'node:crypto'
import { isRecord } from '@varlo/protocol/isRecord'
import { type JWTPayload, jwtVerify, SignJWT } from 'jose'
import type { Clock } from './clock'
import type { Identity } from './functions/call'

// People are known by issuer and subject, so the issuer has no port in it: a room that moves keeps its people.
export const LOCAL_ISSUER = 'varlo-room://local'

const AUDIENCE = 'convex'
const KEY_ID = 'local'
// Clients ask for a new token after twenty days at the latest.
const SESSION_SECONDS = 30 * 24 * 60 * 60
const MAX_NAME_LENGTH = 200
const MAX_EMAIL_LENGTH = 254

export type Person = { name: string; email: string }
export type SignedIn = { identity: Identity; expiresAt: number }

/** The room's own sign-in service. */
export class SignIn {
  private readonly privateKey: KeyObject
  private readonly publicKey: KeyObject

  constructor(
    signingKey: string,
    private readonly clock: Pick<Clock, 'now'>,
  ) {
    this.privateKey = createPrivateKey(signingKey)
    this.publicKey = createPublicKey(this.privateKey)
  }

  issueToken(person: Person): Promise<string> {
    const issuedAt = Math.floor(this.clock.now() / 1000)
    return new SignJWT({ ...claimsOf(person), jti: randomUUID(), iat: issuedAt, exp: issuedAt + SESSION_SECONDS })
      .setProtectedHeader({ alg: 'ES256', kid: KEY_ID, typ: 'JWT' })
      .sign(this.privateKey)
  }

  /** Nothing for a token that this room didn't issue or that has expired. */
  async verify(token: string): Promise<SignedIn | undefined> {
    try {
      const currentDate = new Date(this.clock.now())
      const expected = { issuer: LOCAL_ISSUER, audience: AUDIENCE, algorithms: ['ES256'], currentDate }
      const { payload } = await jwtVerify(token, this.publicKey, expected)
      return { identity: identityFrom(payload), expiresAt: (payload.exp ?? 0) * 1000 }
    } catch {
      return undefined
    }
  }

  publishedKeys() {
    return { keys: [{ ...this.publicKey.export({ format: 'jwk' }), kid: KEY_ID, alg: 'ES256', use: 'sig' }] }
  }
}

export function readPerson(value: unknown): Person | undefined {
  if (!isRecord(value) || typeof value.name !== 'string' || typeof value.email !== 'string') return undefined
  const name = value.name.trim()
  const email = value.email.trim()
  const isWithinLimits = name.length <= MAX_NAME_LENGTH && email.length <= MAX_EMAIL_LENGTH
  return name && isWithinLimits && /^[^\s@]+@[^\s@]+$/.test(email) ? { name, email } : undefined
}

export function identityOf(person: Person): Identity {
  return identityFrom(claimsOf(person))
}

export function tokenIdentifierOf(person: Person): string {
  return `${LOCAL_ISSUER}|${claimsOf(person).sub}`
}

function claimsOf({ name, email }: Person) {
  const address = email.toLowerCase()
  const sub = createHash('sha256').update(address).digest('hex').slice(0, 32)
  // Nothing on this computer could check the address, and an unverified one could accept no invite.
  return { iss: LOCAL_ISSUER, aud: AUDIENCE, sub, name, email: address, email_verified: true }
}

function identityFrom({ iss, sub, name, email, email_verified }: JWTPayload): Identity {
  const tokenIdentifier = `${iss}|${sub}`
  return JSON.stringify({ tokenIdentifier, issuer: iss, subject: sub, name, email, emailVerified: email_verified })
}
