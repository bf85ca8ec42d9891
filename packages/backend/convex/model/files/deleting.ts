/*
 * Deletes a project file with its text, its bytes and what hangs on it. The file row goes before
 * `releaseBytes`, which would otherwise find it still using the bytes.
 */
import { internal } from '../../_generated/api'
import type { Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { dropShapesOf } from '../canvas/forgetting'
import { dropCommentsOn } from '../comments/threads'
import { dropLinksTo } from '../tasks/linkedFiles'
import { releaseBytes } from './bytes'
import type { FileRow } from './files'
import { findText } from './lastSave'

const DROPPED_AT_ONCE = 100

export async function deleteFile(ctx: MutationCtx, file: FileRow): Promise<void> {
  const text = await findText(ctx, file._id)
  if (text) await ctx.db.delete(text._id)
  await ctx.db.delete(file._id)
  await releaseBytes(ctx, file)
  await dropRemainsOf(ctx, file._id)
}

/** In turns. Nobody sees what is left meanwhile: every way to it leads through the file. */
export async function dropRemainsOf(ctx: MutationCtx, fileId: Id<'files'>): Promise<void> {
  let isAnyLeft = false
  for (const drop of [dropShapesOf, dropCommentsOn, dropLinksTo]) {
    // A full batch of 100 may have left more, so another turn is planned. If there were exactly
    // 100, that turn simply finds nothing.
    if ((await drop(ctx, fileId, DROPPED_AT_ONCE)) === DROPPED_AT_ONCE) isAnyLeft = true
  }
  if (isAnyLeft) await ctx.scheduler.runAfter(0, internal.files.dropRemains, { fileId })
}
