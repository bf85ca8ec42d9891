export const RUN_SAY_FILE_BYTES_MAX = 50 * 1024 * 1024
export const UNKNOWN_CONTENT_TYPE = 'application/octet-stream'

export const ATTACHMENT_CONTENT_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  pdf: 'application/pdf',
  txt: 'text/plain',
  log: 'text/plain',
  md: 'text/markdown',
  csv: 'text/csv',
  json: 'application/json',
  html: 'text/html',
  zip: 'application/zip',
}

export function attachmentContentType(name: string): string {
  const extension = /\.([a-z0-9]+)$/.exec(name.toLowerCase())?.[1] ?? ''
  const known = Object.hasOwn(ATTACHMENT_CONTENT_TYPES, extension) ? ATTACHMENT_CONTENT_TYPES[extension] : undefined
  return known ?? UNKNOWN_CONTENT_TYPE
}
