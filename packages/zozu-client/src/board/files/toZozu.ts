/*
 * Takes the files of a board message one by one, downloads each, settles its name and type from
 * the content and uploads it to the room. The limit depends on name and type, so it is worked out
 * anew whenever either becomes better known: from the board's record, from the response headers,
 * and from the bytes.
 */
import { UNKNOWN_CONTENT_TYPE } from '@varlo/protocol/attachments'
import { readAtMost } from '../../client/downloads'
import type { Upload } from '../../client/zozuClient'
import { ZozuApiError } from '../../errors'
import { BoardError, isRetryableHttpStatus } from '../sides/board'
import type { BoardAttachment } from '../sides/boardRecords'
import {
  isSvgAttachment,
  normalizeMimeType,
  resolveZozuUploadTarget,
  sanitizeAttachmentName,
  zozuMaxBytesForAttachment,
} from './attachmentRules'
import { type Carried, carryEach, Skip, type Transfer, tooLarge } from './carrying'

type NamedAttachment = BoardAttachment & { name: string }

export function transferBoardAttachmentsToZozu(transfer: Transfer, files: BoardAttachment[]): Promise<Carried<Upload>> {
  const named = files.map((file) => ({ ...file, name: sanitizeAttachmentName(file.name, `attachment-${file.id}`) }))
  return carryEach(transfer, named, async (file) => {
    const { bytes, type } = await download(transfer, file)
    const target = resolveZozuUploadTarget(file.name, type, bytes)
    // The bytes may have changed name and type, and with them the limit or whether the file is an
    // SVG.
    requireFit(transfer, target.name, target.type, bytes.length)
    try {
      return await transfer.room.upload(bytes, target.name, target.type)
    } catch (error) {
      // Refusals that would come again for the same bytes. Anything else is rethrown, and the
      // message waits.
      const isRefused = error instanceof ZozuApiError && (error.code === 'invalid' || error.status === 413)
      throw isRefused ? new Skip(error.message) : error
    }
  })
}

function download(transfer: Transfer, { id, name, size, ...file }: NamedAttachment) {
  const declared = normalizeMimeType(file.type)
  // Spares the request for a file whose record already shows that it won't fit.
  const mostBytes = requireFit(transfer, name, declared, size)
  return transfer.board.download(id, size ?? mostBytes, async (response) => {
    try {
      if (isRetryableHttpStatus(response.status)) {
        throw new BoardError(`Vercel Board GET /attachments/${id} failed (HTTP ${response.status})`)
      }
      if (!response.ok) throw new Skip(`Board download refused (HTTP ${response.status})`)
      const served = normalizeMimeType(response.headers.get('content-type'))
      // The served type wins unless it is missing or the generic one. Served as generic but
      // declared as image/png, a file counts as image/png; with nothing declared it stays generic.
      const type = served && served !== UNKNOWN_CONTENT_TYPE ? served : declared || served
      const maxBytes = requireFit(transfer, name, type)
      return { type, bytes: await readAtMost(response, maxBytes, () => tooLarge(maxBytes)) }
    } finally {
      // An unread body would keep its connection.
      await response.body?.cancel().catch(() => {})
    }
  })
}

/** Answers the limit of such a file. */
function requireFit({ maxAttachmentBytes }: Transfer, name: string, type: string, size = 0): number {
  // Either sign is enough: logo.txt declared as image/svg+xml is refused too.
  if (isSvgAttachment(name, type)) throw new Skip('SVG images are refused by Varlo Roda')
  const maxBytes = Math.min(maxAttachmentBytes, zozuMaxBytesForAttachment(name, type))
  // An unknown size counts as 0 and passes, so the caller still has to bound what it reads.
  if (size > maxBytes) throw tooLarge(maxBytes)
  return maxBytes
}
