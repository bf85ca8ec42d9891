import { UNKNOWN_CONTENT_TYPE } from '@varlo/protocol/attachments'
import { badResponse, networkError, ZozuApiError } from '../errors'
import { LOOPBACK_HOSTS } from './addresses'
import type { Fetch } from './requests'

// A hosted room sends no more than 20 MB at once. For more it would send us to another host.
const PIECE_BYTES = 16_000_000

export interface Download {
  bytes: Uint8Array
  contentType: string
}

/** The room's link must lead back to the room. */
export function resolveAttachmentLink(link: string, siteUrl: string): URL {
  if (!URL.canParse(link, `${siteUrl}/`)) throw badResponse('messages.attachmentLink returned an invalid URL.')
  const url = new URL(link, `${siteUrl}/`)
  const site = new URL(siteUrl)
  // A room on this computer may be reached as localhost while its links name 127.0.0.1.
  const isSameLocalRoom =
    LOOPBACK_HOSTS.has(url.hostname) &&
    LOOPBACK_HOSTS.has(site.hostname) &&
    url.protocol === site.protocol &&
    url.port === site.port
  if (url.origin === site.origin || isSameLocalRoom) return url
  throw badResponse(`Refused attachment download from unexpected origin ${url.origin}.`, 0)
}

export async function fetchAttachment(
  fetch: Fetch,
  url: URL,
  { index, maxBytes, signal }: { index: number; maxBytes: number; signal?: AbortSignal },
): Promise<Download> {
  const pieces: Uint8Array[] = []
  try {
    for (let start = 0; ; ) {
      const headers = { range: `bytes=${start}-${start + PIECE_BYTES - 1}` }
      const response = await fetch(url.href, { headers, redirect: 'error', signal })
      const { bytes, isLast } = await readPiece(response, start, maxBytes)
      pieces.push(bytes)
      start += bytes.length
      if (isLast) return { bytes: Buffer.concat(pieces), contentType: mediaTypeOf(response) }
    }
  } catch (error) {
    throw error instanceof ZozuApiError ? error : networkError(`Could not download attachment ${index}`, error)
  }
}

async function readPiece(response: Response, start: number, maxBytes: number) {
  if (!response.ok) {
    const code = response.status === 404 ? 'not_found' : 'bad_response'
    throw new ZozuApiError(code, response.status, `Attachment download failed (HTTP ${response.status}).`)
  }
  const tooLarge = () =>
    new ZozuApiError('too_large', 413, `Attachment exceeds maximum allowed size (${maxBytes} bytes).`)
  // Rooms of an older build send the whole file, whatever was asked for.
  const [, first = '0', total] = /^bytes (\d+)-\d+\/(\d+)$/.exec(response.headers.get('content-range') ?? '') ?? []
  const isTooLarge = Number(total) > maxBytes
  const bytes = await readAtMost(response, isTooLarge ? 0 : maxBytes - start, tooLarge)
  const end = start + bytes.length
  const isLast = total === undefined || end === Number(total)
  if (Number(first) !== start || (!isLast && bytes.length === 0)) {
    throw badResponse('The room answered with another part of the attachment.', response.status)
  }
  return { bytes, isLast }
}

function mediaTypeOf(response: Response): string {
  const mediaType = response.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase()
  return mediaType || UNKNOWN_CONTENT_TYPE
}

export async function readAtMost(
  response: Response,
  maxBytes: number,
  tooLarge: () => Error,
): Promise<Uint8Array<ArrayBuffer>> {
  const announced = response.headers.get('content-length')?.trim() ?? ''
  if (/^\d+$/.test(announced) && Number(announced) > maxBytes) {
    await response.body?.cancel()
    throw tooLarge()
  }
  const chunks: Uint8Array[] = []
  let size = 0
  // Leaving the loop early cancels the stream.
  for await (const chunk of response.body ?? []) {
    size += chunk.length
    if (size > maxBytes) throw tooLarge()
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
