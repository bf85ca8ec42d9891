import { type MessageFormat, namedIn } from '../../lib/mentionTokens'
import { refuse } from '../functions/refuse'

// A list of 100 messages must stay below the 16 MiB that one answer may read.
export const MAX_BODY_BYTES = 150_000
const MAX_NAMED_MEMBERS = 200
const MAX_NAMED_RUNS = 20

export function requireContent(body: string, fileCount: number, maxBytes: number): void {
  if (body.trim() === '' && fileCount === 0) refuse('invalid', 'A message needs text or a file.')
  if (body.length > maxBytes || new TextEncoder().encode(body).length > maxBytes) {
    refuse('invalid', `A message holds up to ${maxBytes / 1000} KB of text. Attach longer text as a file.`)
  }
}

export function requireFewNames(body: string, format: MessageFormat): void {
  const { memberIds, runIds } = namedIn(body, format)
  if (memberIds.length <= MAX_NAMED_MEMBERS && runIds.length <= MAX_NAMED_RUNS) return
  refuse('invalid', `A message can mention up to ${MAX_NAMED_MEMBERS} members and ${MAX_NAMED_RUNS} runs.`)
}
