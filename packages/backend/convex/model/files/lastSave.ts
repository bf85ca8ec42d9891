import { internal } from '../../_generated/api'
import type { Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { findCanvasHead } from '../canvas/scene'
import type { FileRow } from './files'

const CATCH_UP_MS = 30_000

export type LastSave = Pick<FileRow, 'size' | 'updatedBy' | 'updatedAt'>

export function findText(ctx: QueryCtx, fileId: Id<'files'>) {
  return ctx.db
    .query('fileTexts')
    .withIndex('by_file', (q) => q.eq('fileId', fileId))
    .first()
}

/** The row that each save of a text or a canvas writes. */
export function findSaved(ctx: QueryCtx, file: FileRow) {
  return file.format === 'canvas' ? findCanvasHead(ctx, file._id) : findText(ctx, file._id)
}

/** Call it at each save, with the save before it. While the file's row is behind, its turn is booked already. */
export async function catchUpSoon(ctx: MutationCtx, file: FileRow, before: LastSave | null): Promise<void> {
  if (before && before.updatedAt > file.updatedAt) return
  await ctx.scheduler.runAfter(CATCH_UP_MS, internal.files.catchUp, { fileId: file._id })
}

export async function catchUpWithSaves(ctx: MutationCtx, fileId: Id<'files'>): Promise<void> {
  const file = await ctx.db.get(fileId)
  const saved = file && (await findSaved(ctx, file))
  if (saved) await ctx.db.patch(fileId, { size: saved.size, updatedBy: saved.updatedBy, updatedAt: saved.updatedAt })
}
