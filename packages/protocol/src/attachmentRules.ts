/** What the room takes as a file. The window asks the same questions before it uploads anything. */

export const MAX_ATTACHMENTS = 10

const MB = 1_048_576
const MAX_IMAGE_MB = 20
const MAX_FILE_MB = 50

const TYPES_BY_EXTENSION = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['pdf', 'application/pdf'],
])

export type AttachmentKind = 'image' | 'pdf' | 'file'

export function attachmentProblem(file: { name: string; type: string; size: number }): string | undefined {
  if (/\.svgz?$/i.test(file.name) || bareType(file.type) === 'image/svg+xml') {
    return `${file.name}: SVG files aren't supported. Use PNG instead.`
  }
  const maxMb = typeByName(file.name)?.startsWith('image/') ? MAX_IMAGE_MB : MAX_FILE_MB
  if (file.size <= maxMb * MB) return undefined
  return `${file.name} is ${Math.round(file.size / MB)} MB (max ${maxMb} MB). Share a link instead.`
}

export function uploadType(file: { name: string; type: string }): string {
  return typeByName(file.name) ?? (file.type || 'application/octet-stream')
}

/** An image or PDF only when its type and its name agree: anything else is never shown inside the app. */
export function attachmentKind(file: { name: string; type: string }): AttachmentKind {
  const type = bareType(file.type)
  if (type !== typeByName(file.name)) return 'file'
  return type === 'application/pdf' ? 'pdf' : 'image'
}

/** A content type without its parameters, in lower case. */
export function bareType(contentType: string): string {
  return contentType.replace(/;.*/s, '').trim().toLowerCase()
}

function typeByName(name: string): string | undefined {
  return TYPES_BY_EXTENSION.get(/\.([a-z0-9]+)$/i.exec(name)?.[1]?.toLowerCase() ?? '')
}
