import type { MutationCtx } from '../../_generated/server'
import { changeUnsent } from '../a2a/conversations'
import { refreshPreviews } from '../previews/previews'
import { recallRunMessages } from '../runs/waitingMessages'
import type { Located } from './access'
import { MAX_BODY_BYTES, requireContent, requireFewNames } from './content'
import { requireAddressedRuns, sendToRuns } from './namedWork'
import type { Writer } from './posting'
import { forgetWords, indexWords } from './search'
import { tellMembersAnew } from './telling'
import { keepFiles, type UploadedFile } from './uploads'

export async function editMessage(
  ctx: MutationCtx,
  writer: Writer,
  { message: before, channel }: Located,
  { body = before.body, files }: { body?: string; files: UploadedFile[] },
): Promise<void> {
  const { _id: messageId, format } = before
  requireContent(body, before.attachments.length + files.length, MAX_BODY_BYTES)
  requireFewNames(body, format)
  const addressedRuns = await requireAddressedRuns(ctx, writer, channel, { body, format }, before.addressedRuns)
  const added = await keepFiles(ctx, writer.member._id, files, before.attachments.length)

  const editedAt = Math.max(Date.now(), (before.editedAt ?? before.postedAt) + 1)
  const changes = { body, addressedRuns, editedAt, attachments: [...before.attachments, ...added] }
  await ctx.db.patch(messageId, changes)
  const message = { ...before, ...changes }
  await forgetWords(ctx, messageId)
  await indexWords(ctx, message)
  await changeUnsent(ctx, message)
  await tellMembersAnew(ctx, { message, channel }, before)
  await recallRunMessages(ctx, messageId)
  await sendToRuns(ctx, writer, message, addressedRuns)
  await refreshPreviews(ctx, message)
}
