/*
 * Takes the files of a room message one by one, downloads each and uploads it to the board,
 * directly or, if it is large, by a ticket for the board's store. Failures are sorted on the way:
 * a Skip costs one file and ends up in the note, while any other error leaves through carryEach
 * and holds the message back.
 */
import { createHash } from 'node:crypto'
import { ZozuApiError } from '../../errors'
import { type Board, type BoardAnswer, BoardError, isRetryableHttpStatus, segment } from '../sides/board'
import { hasAnyCode, type ZozuAttachment } from '../sides/room'
import { isSafeDirectUploadUrl, MIB, normalizeMimeType, sanitizeAttachmentName } from './attachmentRules'
import { type Carried, carryEach, Skip, type Transfer, tooLarge } from './carrying'

/**
 * Inclusive: a file of exactly 4 MIB still goes up in one request, and one byte more needs a
 * ticket.
 */
const SIMPLE_UPLOAD_MAX_BYTES = 4 * MIB
const NOT_SUPPORTED = 'Board does not support attachments'

interface File {
  name: string
  type: string
  bytes: Uint8Array
}

/** Carries a room message's files, and answers the board's ids for them. */
export function transferZozuAttachmentsToBoard(
  transfer: Transfer,
  messageId: string,
  files: ZozuAttachment[],
): Promise<Carried<string>> {
  // Cleaned before carryEach sees them, so that a skipped file has the same name in the note as it
  // would have had on the board.
  const named = files.map((file) => ({ ...file, name: sanitizeAttachmentName(file.name, `attachment-${file.index}`) }))
  // Lasts for one message. carryEach awaits each file before the next, so the answer to one upload
  // spares the later files both download and upload.
  let takesFiles = true
  return carryEach(transfer, named, async (attachment) => {
    if (!takesFiles) throw new Skip(NOT_SUPPORTED)
    const file = await download(transfer, messageId, attachment)
    if (file.bytes.length > SIMPLE_UPLOAD_MAX_BYTES) return uploadByTicket(transfer.board, file)
    const answer = await transfer.board.upload(file.bytes, file.name, file.type)
    // Looked at before requireOk, which would blame the single file or ask for another try.
    takesFiles = answer.status !== 404 && answer.status !== 501
    if (!takesFiles) throw new Skip(NOT_SUPPORTED)
    requireOk(answer, 'Vercel Board POST /attachments failed', 'Board upload refused')
    return attachmentId(answer, 'Vercel Board POST /attachments returned no attachment id')
  })
}

async function download(
  { room, maxAttachmentBytes }: Transfer,
  messageId: string,
  file: ZozuAttachment,
): Promise<File> {
  // An undeclared size counts as 0 and passes here, so the limit goes along with the download as
  // well.
  if ((file.size ?? 0) > maxAttachmentBytes) throw tooLarge(maxAttachmentBytes)
  try {
    const { bytes, contentType } = await room.download(messageId, file, maxAttachmentBytes)
    return { name: file.name, type: normalizeMimeType(file.contentType) || normalizeMimeType(contentType), bytes }
  } catch (error) {
    const isRefused =
      error instanceof ZozuApiError && (hasAnyCode(error, 'not_found', 'too_large') || error.status === 413)
    throw isRefused ? new Skip(error.message) : error
  }
}

async function uploadByTicket(board: Board, { name, type, bytes }: File): Promise<string> {
  // Hashed from the same bytes that are sent later, since the board is told size and digest before
  // it gives a ticket.
  const sha256 = createHash('sha256').update(bytes).digest('base64')
  const started = await board.post('/attachments/uploads', { name, type, size: bytes.length, sha256 })
  if ([404, 501, 413, 400].includes(started.status)) {
    throw new Skip(`exceeds Board 4 MB direct limit and direct upload is unavailable (HTTP ${started.status})`)
  }
  requireOk(started, 'Vercel Board POST /attachments/uploads failed', 'Board direct upload refused')
  const { id, url, headers = { 'content-type': type } } = started.body()
  // The address comes from the board's answer and the file's content is about to go there, so it
  // is checked against the board's own base first.
  if (!id || !url || !isSafeDirectUploadUrl(url, board.base)) {
    throw new Skip('Board returned invalid direct upload ticket')
  }
  requireOk(await board.putInStore(url, headers, bytes), 'Board blob PUT failed', 'Board blob store refused upload')
  const finished = await board.post(`/attachments/uploads/${segment(id)}`, {})
  requireOk(finished, `Vercel Board POST /attachments/uploads/${id} failed`, 'Board direct upload finish failed')
  return attachmentId(finished, 'Vercel Board direct upload finish returned no attachment id')
}

/**
 * The retryable statuses come first: they aren't ok either, and as a Skip the file would be lost
 * over a passing fault.
 */
function requireOk({ isOk, status }: BoardAnswer, failure: string, refusal: string): void {
  if (isRetryableHttpStatus(status)) throw new BoardError(`${failure} (HTTP ${status})`)
  if (!isOk) throw new Skip(`${refusal} (HTTP ${status})`)
}

/**
 * The id may be nested or at the top level. Without one a plain Error is thrown, not a Skip, so
 * the message is held back.
 */
function attachmentId(answer: BoardAnswer, failure: string): string {
  const body = answer.body()
  const id = body.attachment?.id ?? body.id
  if (!id) throw new Error(failure)
  return id
}
