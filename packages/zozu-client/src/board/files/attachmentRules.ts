import { attachmentContentType, UNKNOWN_CONTENT_TYPE } from '@varlo/protocol/attachments'
import { cutWhole } from '@varlo/protocol/cutWhole'
import { wellFormed } from '@varlo/protocol/wellFormed'

const KIB = 1024
export const MIB = KIB * KIB
const ZOZU_MAX_IMAGE_BYTES = 20 * MIB
const ZOZU_MAX_FILE_BYTES = 50 * MIB
const MAX_ATTACHMENT_NAME_LEN = 200

/** The kinds that the room shows inline, by how their bytes begin. For these it wants type and extension to agree. */
const INLINE_SIGNATURES = new Map([
  ['image/png', /^\x89PNG\r\n\x1a\n/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/gif', /^GIF8[79]a/],
  ['image/webp', /^RIFF.{4}WEBP/s],
  ['application/pdf', /^%PDF-/],
])

export interface SkippedAttachment {
  name: string
  reason: string
}

export function sanitizeAttachmentName(rawName: string | undefined, fallback: string): string {
  const lastPiece = rawName?.split(/[/\\]/).at(-1) ?? ''
  const name = wellFormed(lastPiece.replace(/[\x00-\x1f\x7f]/g, '')).trim()
  if (name.length <= MAX_ATTACHMENT_NAME_LEN) return name || fallback
  const extension = extensionOf(name)
  return withEnding(name, extension && extension.length < MAX_ATTACHMENT_NAME_LEN - 1 ? `.${extension}` : '')
}

/** What can't be sent as a header counts as no type: its upload would fail at every try. */
export function normalizeMimeType(raw: string | null | undefined): string {
  const type = raw?.split(';')[0]?.trim().toLowerCase() ?? ''
  return /^[\x20-\x7e]{1,255}$/.test(type) ? type : ''
}

export function isSvgAttachment(name: string, type: string): boolean {
  return ['svg', 'svgz'].includes(extensionOf(name)) || type === 'image/svg+xml'
}

/** A file that isn't what its extension promises still reaches the room, as a plain file. */
export function resolveZozuUploadTarget(name: string, type: string, bytes: Uint8Array): { name: string; type: string } {
  const promised = attachmentContentType(name)
  const signature = INLINE_SIGNATURES.get(promised)
  if (!signature) return { name, type: type || UNKNOWN_CONTENT_TYPE }
  const isUntyped = type === '' || type === UNKNOWN_CONTENT_TYPE
  const fits = isUntyped ? signature.test(String.fromCharCode(...bytes.subarray(0, 12))) : type === promised
  return fits ? { name, type: promised } : { name: withEnding(name, '.bin'), type: UNKNOWN_CONTENT_TYPE }
}

export function zozuMaxBytesForAttachment(name: string, type: string): number {
  const isImage = type.startsWith('image/') && INLINE_SIGNATURES.has(type) && type === attachmentContentType(name)
  return isImage ? ZOZU_MAX_IMAGE_BYTES : ZOZU_MAX_FILE_BYTES
}

export function formatByteLimit(bytes: number): string {
  if (bytes >= MIB) return `${(bytes / MIB).toFixed(bytes % MIB === 0 ? 0 : 1)} MB`
  return bytes >= KIB ? `${Math.round(bytes / KIB)} KB` : `${bytes} B`
}

export function isSafeDirectUploadUrl(rawUrl: string, boardBase: string): boolean {
  if (!URL.canParse(rawUrl)) return false
  const { protocol, origin } = new URL(rawUrl)
  return (
    protocol === 'https:' || (protocol === 'http:' && URL.canParse(boardBase) && origin === new URL(boardBase).origin)
  )
}

export function formatSkippedAttachmentsNote(skipped: SkippedAttachment[]): string {
  if (skipped.length === 0) return ''
  const heading = skipped.length === 1 ? 'Skipped attachment' : 'Skipped attachments'
  return `\n_(${heading}: ${skipped.map(({ name, reason }) => `${name} — ${reason}`).join('; ')})_`
}

function extensionOf(name: string): string {
  return /\.([a-z0-9]+)$/.exec(name.toLowerCase())?.[1] ?? ''
}

/** Cuts between whole characters: half of one can't be sent to either side. */
function withEnding(name: string, ending: string): string {
  return cutWhole(name, MAX_ATTACHMENT_NAME_LEN - ending.length) + ending
}
