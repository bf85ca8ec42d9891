import { createHash, createPublicKey, verify } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { isRecord } from '@varlo/protocol/isRecord'
import type { OfferedUpdate } from '../shell/updater'

const FORMAT = 'varlo-room-update-signature'
const MAX_SIG_BYTES = 65_536
const NOT_PUBLISHED = 'no signature published'

// A feed may list other platforms' files, rightly signed. Installing one would lose the installed app.
const INSTALLER_SUFFIX: Record<string, string> = { darwin: '.zip', win32: '.exe', linux: '.AppImage' }

/** Ed25519 public keys in base64url, by their ids. */
export type UpdateKeys = ReadonlyMap<string, string>

/** A signature holds for these four together. */
export interface Signed {
  channel: string
  version: string
  file: string
  sha512: string
}

interface DownloadedUpdate extends OfferedUpdate {
  path: string
  channel: string
  feed: string
  platform: string
  keys: UpdateKeys
  /** Null when there is nothing at that address. */
  fetchText(address: string): Promise<string | null>
}

/** From `id:key,id:key`. */
export function readUpdateKeys(setting: string): UpdateKeys {
  const pairs = setting.matchAll(/\b([0-9a-f]{16}):([\w-]{43})(?![\w-])/gi)
  return new Map(Array.from(pairs, ([, id = '', key = '']) => [id, key]))
}

/** No `reason` means that it may be installed. */
export async function verifyDownloadedUpdate(
  update: DownloadedUpdate,
): Promise<{ sha512: string; reason: string | null }> {
  const { path, channel, version, files, feed, platform, keys } = update
  const sha512 = await sha512OfFile(path)
  const file = files.find((listed) => listed.sha512 === sha512)?.url.replace(/.*\//s, '')
  if (file === undefined) return { sha512, reason: "the downloaded file isn't one the feed lists" }
  const suffix = INSTALLER_SUFFIX[platform]
  if (!suffix || !file.endsWith(suffix)) return { sha512, reason: `${file} isn't an installer for ${platform}` }
  const text = await update.fetchText(`${feed}/${encodeURIComponent(file)}.sig`)
  return { sha512, reason: checkSignature(text, { channel, version, file, sha512 }, keys) }
}

export async function sha512OfFile(path: string): Promise<string> {
  const hash = createHash('sha512')
  for await (const chunk of createReadStream(path)) hash.update(chunk)
  return hash.digest('base64')
}

/** Null when one line vouches: while keys change hands, a release is signed by the old and the new. */
export function checkSignature(text: string | null, expected: Signed, keys: UpdateKeys): string | null {
  if (text === null) return NOT_PUBLISHED
  if (text.length > MAX_SIG_BYTES) return 'the signature file is too large'
  let telling = { reason: NOT_PUBLISHED, rank: -1 }
  for (const line of text.split('\n').filter((line) => line.trim())) {
    const fault = checkLine(line.trim(), expected, keys)
    if (!fault) return null
    if (fault.rank > telling.rank) telling = fault
  }
  return telling.reason
}

function checkLine(line: string, expected: Signed, keys: UpdateKeys): { reason: string; rank: number } | null {
  let said: unknown
  try {
    said = JSON.parse(line)
  } catch {
    return { reason: "the signature file isn't one signature per line", rank: 0 }
  }
  if (!isRecord(said) || said.format !== FORMAT || said.v !== 2) return { reason: 'not an update signature', rank: 1 }
  if (said.channel !== expected.channel) {
    const channel = typeof said.channel === 'string' ? said.channel : JSON.stringify(said.channel)
    return { reason: `the signature is for the ${channel} channel`, rank: 3 }
  }
  if (said.version !== expected.version || said.file !== expected.file || said.sha512 !== expected.sha512) {
    return { reason: 'the signature is for another file or version', rank: 3 }
  }
  const x = typeof said.key === 'string' && keys.get(said.key)
  if (!x) return { reason: "signed with a key the app doesn't trust", rank: 2 }
  if (typeof said.signature !== 'string') return { reason: 'no signature value', rank: 4 }
  const key = createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: 'Ed25519', x } })
  const isGenuine = verify(null, signedMessage(expected), key, Buffer.from(said.signature, 'base64'))
  return isGenuine ? null : { reason: "the signature doesn't match", rank: 4 }
}

function signedMessage({ channel, version, file, sha512 }: Signed): Buffer {
  return Buffer.from(`${FORMAT}/v2\n${channel}\n${version}\n${file}\n${sha512}\n`)
}
