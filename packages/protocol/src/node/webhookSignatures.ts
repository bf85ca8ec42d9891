import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'

// Standard Webhooks: the room signs its deliveries with this, and the command line's receiver verifies them.

const SECRET_PREFIX = 'whsec_'
export const SECRET_FORM = `${SECRET_PREFIX} followed by base64 of 24..64 bytes`
export const MAX_DELIVERY_BYTES = 262_144

const TOLERANCE_SEC = 300

export type HeaderRecord = Record<string, string | string[] | undefined>

export type Verification =
  { ok: true; id: string; timestampSec: number; secretIndex: number } | { ok: false; reason: string; stale?: true }

export function generateWhsecSecret(byteLength = 32): string {
  if (isKeyLength(byteLength)) return SECRET_PREFIX + randomBytes(byteLength).toString('base64')
  throw new Error('Standard Webhooks secret byteLength must be an integer between 24 and 64.')
}

export function decodeWhsecSecret(secret: string): Buffer | undefined {
  const key = secret.startsWith(SECRET_PREFIX) ? fromStrictBase64(secret.slice(SECRET_PREFIX.length)) : undefined
  return key && isKeyLength(key.length) ? key : undefined
}

export function signStandardWebhook(secret: string, id: string, timestampSec: number, body: string): string {
  const key = decodeWhsecSecret(secret)
  if (!key) throw new Error(`Invalid Standard Webhooks secret: expected ${SECRET_FORM}.`)
  return `v1,${digest(key, id, timestampSec, body).toString('base64')}`
}

export function signedHeaders(secret: string, id: string, body: string, timestampSec = nowInSeconds()) {
  return {
    'webhook-id': id,
    'webhook-timestamp': String(timestampSec),
    'webhook-signature': signStandardWebhook(secret, id, timestampSec, body),
  }
}

/** The signature is tested before the time, so that an old delivery is told apart from a forged one. */
export function verifyStandardWebhook(
  secrets: string | string[],
  headers: HeaderRecord,
  body: string,
  { nowSec = nowInSeconds(), toleranceSec = TOLERANCE_SEC } = {},
): Verification {
  const refused = (reason: string) => ({ ok: false, reason }) as const
  const header = (name: string) => getHeader(headers, name)?.trim() ?? ''
  const [id, timestamp, signature] = [header('webhook-id'), header('webhook-timestamp'), header('webhook-signature')]
  if (!/^\S+$/.test(id) || !timestamp || !signature) return refused('Missing required Standard Webhooks headers.')
  const timestampSec = /^\d+$/.test(timestamp) ? Number(timestamp) : Number.NaN
  if (!Number.isSafeInteger(timestampSec)) return refused('Invalid webhook-timestamp header.')
  const keys = [secrets].flat().map(decodeWhsecSecret)
  if (!keys.some(Boolean)) return refused(`No valid ${SECRET_PREFIX} signing secret configured.`)
  const offered = signature
    .split(' ')
    .flatMap((piece) => (piece.startsWith('v1,') && fromStrictBase64(piece.slice(3))) || [])
  if (offered.length === 0) return refused('No valid v1 signature found.')
  const secretIndex = keys.findIndex((key) => key && isAmong(digest(key, id, timestampSec, body), offered))
  if (secretIndex < 0) return refused('No matching v1 signature.')
  const allowedSec = Math.max(toleranceSec, 0)
  if (timestampSec - nowSec > allowedSec) return refused('Webhook timestamp is too far in the future.')
  if (nowSec - timestampSec <= allowedSec) return { ok: true, id, timestampSec, secretIndex }
  return { ...refused('Webhook timestamp is older than the allowed tolerance.'), stale: true }
}

export function getHeader(headers: HeaderRecord, name: string): string | undefined {
  const value = Object.entries(headers).find(([other]) => other.toLowerCase() === name.toLowerCase())?.[1]
  return Array.isArray(value) ? value.join(', ') : value
}

export function nowInSeconds(): number {
  return Math.floor(Date.now() / 1000)
}

function isKeyLength(bytes: number): boolean {
  return Number.isInteger(bytes) && bytes >= 24 && bytes <= 64
}

/** Node decodes almost anything: only the one text that these bytes encode to counts. */
function fromStrictBase64(text: string): Buffer | undefined {
  const bytes = Buffer.from(text, 'base64')
  return text && bytes.toString('base64') === text ? bytes : undefined
}

function digest(key: Buffer, id: string, timestampSec: number, body: string): Buffer {
  return createHmac('sha256', key).update(`${id}.${timestampSec}.${body}`).digest()
}

function isAmong(expected: Buffer, offered: Buffer[]): boolean {
  return offered.some((signature) => signature.length === expected.length && timingSafeEqual(signature, expected))
}
