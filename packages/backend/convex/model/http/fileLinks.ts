import { equalBytes } from '@noble/ciphers/utils.js'
import { utf8ToBytes } from '@noble/hashes/utils.js'
import type { Id } from '../../_generated/dataModel'
import { fromBase64Url, toBase64Url } from '../base64url'
import { hmac } from '../secrets'
import { siteUrl } from './site'

export const FILES_PATH = '/files/'

export interface StoredFile {
  storageId: Id<'_storage'>
  name: string
  contentType: string
}

export interface LinkOptions {
  download?: boolean
  expiresAt?: number
}

/** The address is the right to read the file. It needs no write, so queries can hand it out. */
export function fileUrl({ storageId, name, contentType }: StoredFile, { download, expiresAt }: LinkOptions = {}) {
  const terms = toBase64Url(utf8ToBytes(JSON.stringify([storageId, contentType, download === true, expiresAt ?? null])))
  const segment = pathSegment(name)
  return `${siteUrl()}${FILES_PATH}${terms}.${signature(terms, segment)}/${segment}`
}

/** Null for a path that the room didn't make, and for one that has expired. */
export function readFileLink(path: string, now: number): (StoredFile & { download: boolean }) | null {
  const [, terms = '', signed = '', segment = ''] = /^\/files\/([\w-]+)\.([\w-]+)\/([^/]+)$/.exec(path) ?? []
  if (!equalBytes(utf8ToBytes(signed), utf8ToBytes(signature(terms, segment)))) return null
  const [storageId, contentType, download, expiresAt] = JSON.parse(new TextDecoder().decode(fromBase64Url(terms)))
  if (expiresAt !== null && expiresAt <= now) return null
  return { storageId, contentType, download, name: decodeURIComponent(segment) }
}

/** Also escapes what `encodeURIComponent` leaves, which would end a Markdown link or a header's file name. */
export function pathSegment(name: string): string {
  if (/^\.{0,2}$/.test(name)) return 'file'
  const wellFormed = new TextDecoder().decode(utf8ToBytes(name))
  return encodeURIComponent(wellFormed).replace(
    /['()*]/g,
    (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`,
  )
}

function signature(terms: string, segment: string): string {
  return hmac('files', `${terms}/${segment}`)
}
