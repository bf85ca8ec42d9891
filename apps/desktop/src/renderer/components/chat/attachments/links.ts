import type { MessageAttachment } from '../../../lib/room/records'

const LINK_MARGIN_MS = 30_000

export interface FileLink {
  url: string
  expiresAt: number
}

/** Asks the room for a short-lived link. Nothing when it refused, which the caller has then shown. */
export type AskForLink = (index: number, download: boolean) => Promise<FileLink | undefined>

export function isFresh(link: FileLink | undefined, now: number): boolean {
  return link !== undefined && link.expiresAt - now > LINK_MARGIN_MS
}

export async function addressOf(
  file: MessageAttachment,
  link: AskForLink | undefined,
  { download = false } = {},
): Promise<string | undefined> {
  if (file.restricted) return (await link?.(file.index, download))?.url
  return download ? file.downloadUrl : file.url
}

/** Changes when an edit puts another file at the index, so that no link to the earlier one is kept. */
export function attachmentKey({ index, name, size, contentType }: MessageAttachment): string {
  return [index, name, size, contentType].join(':')
}
