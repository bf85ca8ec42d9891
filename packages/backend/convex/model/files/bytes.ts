/*
 * Puts uploaded or attached bytes into project files, and frees stored bytes that nothing uses any
 * more. Both ways in check access and format first, then write a row through `addFile`. A file
 * saved from a message shares its `storageId` instead of getting a copy, so `releaseBytes` has to
 * look at files and at the source message before it drops anything.
 */
import { attachmentKind, uploadType } from '@varlo/protocol/attachmentRules'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { numberedName } from '../../lib/fileRules'
import { refuse } from '../functions/refuse'
import { requireMessage } from '../messages/access'
import { dropFile, keepFiles, type UploadedFile } from '../messages/uploads'
import { requireProject } from '../projects/projects'
import {
  addFile,
  type FileRow,
  findByName,
  keepsBytes,
  requireFile,
  requireFileName,
  requireRoomForFile,
} from './files'

type Member = Doc<'members'>

export async function addUploaded(
  ctx: MutationCtx,
  member: Member,
  { projectId, replaces, ...upload }: UploadedFile & { projectId: Id<'projects'>; replaces?: Id<'files'> },
): Promise<Id<'files'>> {
  await requireProject(ctx, member, projectId)
  const name = requireFileName(upload.name)
  // By its name alone: whatever the bytes are, they are only ever served as this.
  const contentType = uploadType({ name, type: '' })
  // Judged by the type that the name gave, not by one the uploader claims.
  const format = attachmentKind({ name, type: contentType })
  if (format === 'file') refuse('invalid', 'Upload a .pdf, .png, .jpg, .jpeg, .gif or .webp file.')
  const replaced = replaces && (await requireFile(ctx, member, replaces))
  // A replacement reuses its row, so it is allowed even in a full project.
  if (!replaced) await requireRoomForFile(ctx, projectId)
  else if (replaced.projectId !== projectId || replaced.format !== format) {
    refuse('invalid', 'A file can only be replaced by one of its own kind, in its own project.')
  }

  const [kept] = await keepFiles(ctx, member._id, [upload])
  const bytes = { storageId: upload.storageId, contentType, size: kept?.size ?? 0 }
  if (!replaced)
    return addFile(ctx, member, { projectId, name: await freeName(ctx, projectId, name), format, ...bytes })
  // The row must name the new bytes before the old ones are released, or `keepsBytes` would find
  // this very row and keep them. `fromMessageId` goes because the new bytes came from no message.
  // The file keeps its name.
  await ctx.db.patch(replaced._id, { ...bytes, fromMessageId: undefined, updatedBy: member._id, updatedAt: Date.now() })
  // `replaced` was read before the patch, so it still has the old `storageId` and `fromMessageId`.
  await releaseBytes(ctx, replaced)
  return replaced._id
}

export async function addAttached(
  ctx: MutationCtx,
  member: Member,
  {
    messageId,
    attachmentIndex,
    projectId,
  }: { messageId: Id<'messages'>; attachmentIndex: number; projectId: Id<'projects'> },
): Promise<Id<'files'>> {
  const { message } = await requireMessage(ctx, member, messageId)
  await requireProject(ctx, member, projectId)
  // An index outside the list gives undefined and is refused as not found.
  const attachment = message.attachments[attachmentIndex] ?? refuse('not_found', 'That message has no such file.')
  const { kind: format, storageId, contentType, size } = attachment
  if (format === 'file') refuse('invalid', 'Only an image or a PDF can be saved to a project.')
  await requireRoomForFile(ctx, projectId)
  const name = await freeName(ctx, projectId, requireFileName(attachment.name))
  return addFile(ctx, member, { projectId, name, format, storageId, contentType, size, fromMessageId: messageId })
}

/** For a file whose row no longer names its bytes. They stay while a message or another file has them. */
export async function releaseBytes(ctx: MutationCtx, { storageId, fromMessageId }: FileRow): Promise<void> {
  if (!storageId || (await keepsBytes(ctx, storageId))) return
  const message = fromMessageId && (await ctx.db.get(fromMessageId))
  // If the message is gone, or there never was one, nothing else holds the bytes and they are
  // dropped.
  if (!message?.attachments.some((attachment) => attachment.storageId === storageId)) await dropFile(ctx, storageId)
}

async function freeName(ctx: QueryCtx, projectId: Id<'projects'>, wanted: string): Promise<string> {
  let name = wanted
  // Counting starts at 2 for the first name that clashes. If that is taken as well, 3 is tried,
  // each time numbering the wanted name and not the last attempt.
  for (let count = 2; await findByName(ctx, projectId, name); count++) name = numberedName(wanted, count)
  return name
}
