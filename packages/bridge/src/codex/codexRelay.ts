// Codex's sandbox keeps `say` and `reply` from the bridge's socket, but not its hooks. So the command prints its
// request, signed with the terminal's secret, and the hook after it brings the command's output to the bridge.
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import { type RunFile, runSayFiles } from '../runPosts/runFiles'
import { RELAY_PREFIX } from './hookInput'

// Codex cuts the middle out of an output of more than 10,000 characters, and a cut line would be lost without a word.
const LINE_LENGTH_MAX = 9000
const RELAY_LINE = new RegExp(`${RELAY_PREFIX}([\\w-]{1,200000})\\.([\\w-]{43})`, 'g')

export type RelayedPost = { text: string; in?: string; replyTo?: string; files?: RunFile[] }
export type RelayedRequest = RelayedPost & { nonce: string }

export function relayRequest(secret: string, { text, in: place, replyTo, files }: RelayedPost): string {
  const record = { v: 1, nonce: randomBytes(16).toString('base64url'), text, in: place, replyTo, files }
  const body = Buffer.from(JSON.stringify(record)).toString('base64url')
  const line = `${RELAY_PREFIX}${body}.${signature(secret, body)}`
  if (line.length <= LINE_LENGTH_MAX) return line
  throw new Error(
    "This message is too long to get out of Codex's sandbox, so it wasn't posted. Send it in parts of at most 6,000 bytes, " +
      'or write it into a file and send that with --file.',
  )
}

/** The requests in any text that were signed in this very terminal. */
export function relayedRequests(secret: string, output: string): RelayedRequest[] {
  return [...output.matchAll(RELAY_LINE)].flatMap(([, body = '', given = '']) => {
    const isSigned = timingSafeEqual(Buffer.from(given), Buffer.from(signature(secret, body)))
    return (isSigned && readRequest(parseJson(Buffer.from(body, 'base64url').toString()))) || []
  })
}

function readRequest(record: unknown): RelayedRequest | undefined {
  if (!isRecord(record)) return undefined
  const { v, nonce, text, in: place, replyTo } = record
  if (v !== 1 || typeof nonce !== 'string' || typeof text !== 'string') return undefined
  try {
    const files = runSayFiles(record.files)
    return {
      nonce,
      text,
      ...(typeof place === 'string' && { in: place }),
      ...(typeof replyTo === 'string' && { replyTo }),
      ...(files.length > 0 && { files }),
    }
  } catch {
    return undefined
  }
}

function signature(secret: string, body: string): string {
  return createHmac('sha256', secret)
    .update(RELAY_PREFIX + body)
    .digest('base64url')
}
