/*
 * Copies files of the room into T3 Code and returns the attachments that name them there, in the
 * order of the input. The files go one after another: each is downloaded whole into memory,
 * described and checked, given an upload address over the socket, then posted over HTTP. The first
 * failure rejects the whole call.
 */
import { buffer } from 'node:stream/consumers'
import { UNKNOWN_CONTENT_TYPE, type ZozuFile } from '@varlo/protocol'
import { messageOf } from '@varlo/protocol/messageOf'
import { downloadZozuFile, ZozuFileError } from '../../zozuFiles/download'
import { record, text } from './readers'
import { T3Error, t3Address } from './t3client'
import type { T3Rpc } from './t3rpc'

const T3_IMAGE_TYPES = ['image/gif', 'image/jpeg', 'image/png', 'image/webp']
const T3_IMAGE_MAX_BYTES = 10 * 1024 * 1024
const T3_FILE_MAX_BYTES = 50 * 1024 * 1024
const UPLOAD_TIMEOUT_MS = 120_000

type T3Attachment = { type: 'image' | 'file'; id?: string; name: string; mimeType: string; sizeBytes: number }

/** All or none: what went up before a failure stays unclaimed in T3 Code. */
export async function uploadToT3(rpc: T3Rpc, base: string, files: ZozuFile[]): Promise<T3Attachment[]> {
  const attachments: T3Attachment[] = []
  for (const file of files) {
    const bytes = await buffer(downloadZozuFile(file))
    // Sizes come from the bytes received. A file that breaks a limit throws here, before T3 Code
    // hears of it.
    const attachment = describe(file, bytes.length)
    const place = await rpc.request('attachments.createUploadUrl', attachment)
    const { relativeUrl = '', attachmentId } = record({ relativeUrl: text, attachmentId: text })(place)
    await upload(t3Address(base, relativeUrl), attachment, bytes)
    attachments.push({ ...attachment, id: attachmentId })
  }
  return attachments
}

function describe(file: ZozuFile, sizeBytes: number): T3Attachment {
  if (sizeBytes === 0) throw new ZozuFileError(`${file.name} is empty, and T3 Code takes no empty file.`)
  if (sizeBytes > T3_FILE_MAX_BYTES) throw new ZozuFileError(`${file.name} is larger than the 50 MB T3 Code takes.`)
  const mimeType = (file.mimeType || UNKNOWN_CONTENT_TYPE).toLowerCase().slice(0, 100)
  // An image of another type or above 10 MB still goes up, as a plain file: a 12 MB PNG gets the
  // type "file". Lowercasing above lets "IMAGE/PNG" match the list.
  const isImage = T3_IMAGE_TYPES.includes(mimeType) && sizeBytes <= T3_IMAGE_MAX_BYTES
  return { type: isImage ? 'image' : 'file', name: file.name.trim().slice(0, 255) || 'file', mimeType, sizeBytes }
}

async function upload(url: URL, { name, mimeType }: T3Attachment, body: Buffer<ArrayBuffer>): Promise<void> {
  // Limits the whole exchange to two minutes, reading the answer included.
  const signal = AbortSignal.timeout(UPLOAD_TIMEOUT_MS)
  const response = await fetch(url, { method: 'POST', headers: { 'content-type': mimeType }, body, signal }).catch(
    (error) => {
      throw new T3Error('t3_unavailable', `Couldn't upload ${name} to T3 Code: ${messageOf(error)}`)
    },
  )
  // The answer's text only serves the error message, so failing to read it doesn't fail an upload
  // whose status is fine.
  const said = await response.text().catch(() => '')
  if (!response.ok) throw new T3Error('rpc', `T3 Code refused ${name}: HTTP ${response.status} ${said.slice(0, 200)}`)
}
