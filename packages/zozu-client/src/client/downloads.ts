import { UNKNOWN_CONTENT_TYPE } from '@varlo/protocol/attachments'
import { badResponse, networkError, ZozuApiError } from '../errors'
import { LOOPBACK_HOSTS } from './addresses'
import type { Fetch } from './requests'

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
  try {
    const response = await fetch(url.href, { redirect: 'error', signal })
    if (!response.ok) {
      const code = response.status === 404 ? 'not_found' : 'bad_response'
      throw new ZozuApiError(code, response.status, `Attachment download failed (HTTP ${response.status}).`)
    }
    const mediaType = response.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase()
    const tooLarge = () =>
      new ZozuApiError('too_large', 413, `Attachment exceeds maximum allowed size (${maxBytes} bytes).`)
    return { bytes: await readAtMost(response, maxBytes, tooLarge), contentType: mediaType || UNKNOWN_CONTENT_TYPE }
  } catch (error) {
    throw error instanceof ZozuApiError ? error : networkError(`Could not download attachment ${index}`, error)
  }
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
