import { basename } from 'node:path'
import { attachmentContentType, fitsLoosely, isRecord, vUploadPlace } from '@varlo/protocol'
import { roomFetch } from '@varlo/room-host/local/roomFetch'
import type { RunAttachment } from '../link/convexLink'
import { failureReason } from '../link/failureReason'
import { timeLimit } from '../timing/timeLimit'
import { type RunFile, RunFileError, readRunFile } from './runFiles'

const UPLOAD_MS = 120_000

/** One after the other, so that only one file is in memory. `signal` aborts when the command has gone. */
export async function uploadRunFiles(files: RunFile[], attachUrl: () => Promise<unknown>, signal: AbortSignal) {
  const attachments: RunAttachment[] = []
  for (const file of files) {
    stillWanted(signal)
    const name = basename(file.path)
    const bytes = await readRunFile(file)
    const place = await attachUrl()
    if (!fitsLoosely(vUploadPlace, place)) throw new Error('The room gave no upload address.')
    attachments.push({ uploadId: place.uploadId, storageId: await upload(place.uploadUrl, name, bytes, signal), name })
  }
  stillWanted(signal)
  return attachments
}

/** A command that gave up will be run again, and the message must not appear twice. */
function stillWanted(signal: AbortSignal): void {
  if (!signal.aborted) return
  throw new RunFileError('The command stopped waiting while the files uploaded, so nothing was posted. Send it again.')
}

async function upload(url: string, name: string, bytes: Uint8Array, signal: AbortSignal): Promise<string> {
  const limit = timeLimit(UPLOAD_MS, signal)
  try {
    const response = await roomFetch(url, { ...postOf(name, bytes), signal: limit.signal }).catch((cause) => {
      stillWanted(signal)
      throw new RunFileError(`Couldn't upload ${name} to the room: ${failureReason(cause)}`, { cause })
    })
    const answer: unknown = await response.json().catch(() => undefined)
    if (response.ok && isRecord(answer) && typeof answer.storageId === 'string') return answer.storageId
    throw new RunFileError(`The room didn't take ${name} (HTTP ${response.status}).`)
  } finally {
    limit.end()
  }
}

/** `fetch` copies a body that isn't a stream, and keeps another copy for as long as it may have to follow a redirect. */
function postOf(name: string, bytes: Uint8Array) {
  const body = new ReadableStream<Uint8Array>({
    start(stream) {
      stream.enqueue(bytes)
      stream.close()
    },
  })
  const headers = { 'content-type': attachmentContentType(name), 'content-length': String(bytes.length) }
  return { method: 'POST', headers, body, duplex: 'half', redirect: 'error', window: null } as const
}
