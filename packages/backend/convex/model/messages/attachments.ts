import { v } from 'convex/values'
import { MINUTE_MS } from '../../lib/durations'
import { refuse } from '../functions/refuse'
import { fileUrl } from '../http/fileLinks'
import type { Attachment } from './tables'

const LINK_LIFE_MS = 10 * MINUTE_MS

export type MessageAttachment = Pick<Attachment, 'name' | 'contentType' | 'size' | 'kind'> & {
  index: number
  url?: string
  downloadUrl?: string
  restricted?: boolean
}

export const linkChoice = { attachmentIndex: v.number(), download: v.boolean() }

/** A restricted file gets no lasting address: it would go on working for someone who has lost the place. */
export function showAttachments(files: Attachment[], { restricted }: { restricted: boolean }): MessageAttachment[] {
  return files.map((file, index) => {
    const { name, contentType, size, kind } = file
    const reach = restricted ? { restricted } : { url: fileUrl(file), downloadUrl: fileUrl(file, { download: true }) }
    return { index, name, contentType, size, kind, ...reach }
  })
}

export function shortLivedLink(
  files: Attachment[],
  { attachmentIndex, download }: { attachmentIndex: number; download: boolean },
): { url: string; expiresAt: number } {
  const file = files[attachmentIndex] ?? refuse('not_found', 'That message has no such file.')
  const expiresAt = Date.now() + LINK_LIFE_MS
  return { url: fileUrl(file, { download, expiresAt }), expiresAt }
}
