import { createHash, generateKeyPairSync, randomBytes, timingSafeEqual } from 'node:crypto'

export interface Secrets {
  /** Whoever has it may sign in as anyone and change the room's settings. */
  ownerKey: string
  /** The functions' `ROOM_SEAL_KEY`. */
  sealKey: string
  /** Signs session tokens and file addresses: a P-256 private key as PEM. */
  signingKey: string
}

export function newKey(): string {
  return randomBytes(32).toString('base64url')
}

export function newSigningKey(): string {
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  return privateKey.export({ type: 'pkcs8', format: 'pem' }).toString().trim()
}

export function isSameSecret(given: string, expected: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(given), digest(expected))
}
