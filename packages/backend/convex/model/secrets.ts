import { xchacha20poly1305 } from '@noble/ciphers/chacha.js'
import { hmac as keyedHash } from '@noble/hashes/hmac.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js'
import { fromBase64Url, toBase64Url } from './base64url'

const SEAL_NONCE_BYTES = 24
// The scrubber of logs and error reports knows a code by exactly this alphabet and form.
const CODE_ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

/** How much of a secret is kept readable, so that people can tell theirs apart. */
export const SHOWN_PREFIX_LENGTH = 10

export function newSecret(prefix = ''): string {
  return prefix + toBase64Url(secretBytes())
}

/** 32 random bytes, mixed with the deployment's own key: they stay strong whatever its random source is. */
export function secretBytes(): Uint8Array {
  return keyedHash(sha256, keyFor('secrets'), crypto.getRandomValues(new Uint8Array(32)))
}

export function hashSecret(text: string): string {
  return bytesToHex(sha256(utf8ToBytes(text)))
}

/** A secret that is short enough to type, for what soon expires. */
export function newCode(): string {
  const signs = Array.from(secretBytes().slice(0, 8), (byte) => CODE_ALPHABET[byte % CODE_ALPHABET.length]).join('')
  return `${signs.slice(0, 4)}-${signs.slice(4)}`
}

/** People type these in any case, and with or without the hyphen. */
export function hashCode(code: string): string {
  return hashSecret(code.toUpperCase().replace(/[\s-]/g, ''))
}

/** Each `key` names one use, so that what was signed for one is worth nothing for another. */
export function hmac(key: string, text: string): string {
  return toBase64Url(keyedHash(sha256, keyFor(`hmac:${key}`), utf8ToBytes(text)))
}

/** For the few secrets that the room must send on, and so can't keep as a hash. */
export function seal(text: string): string {
  const nonce = secretBytes().slice(0, SEAL_NONCE_BYTES)
  return toBase64Url(concatBytes(nonce, xchacha20poly1305(keyFor('seal'), nonce).encrypt(utf8ToBytes(text))))
}

export function unseal(sealed: string): string {
  const bytes = fromBase64Url(sealed)
  const cipher = xchacha20poly1305(keyFor('seal'), bytes.slice(0, SEAL_NONCE_BYTES))
  return new TextDecoder().decode(cipher.decrypt(bytes.slice(SEAL_NONCE_BYTES)))
}

const keys = new Map<string, Uint8Array>()

function keyFor(use: string): Uint8Array {
  const root = process.env.ROOM_SEAL_KEY
  if (!root) throw new Error("Set the deployment's ROOM_SEAL_KEY to a long random text.")
  // Whatever is typed into a terminal takes two of them.
  const key = keys.get(root + use) ?? keyedHash(sha256, utf8ToBytes(root), utf8ToBytes(use))
  keys.set(root + use, key)
  return key
}
