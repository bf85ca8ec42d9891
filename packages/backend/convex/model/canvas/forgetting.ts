import type { Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { utf8Length } from '../../lib/canvasShapes'
import { DAY_MS } from '../../lib/durations'
import { takeFitting } from '../rows'
import { findCanvasHead } from './scene'

// Others learn of a removal only from the removed shape.
const REMOVED_LIFE_MS = 30 * DAY_MS
const MAX_BYTES_AT_ONCE = 4 * 1024 * 1024

/** Gives how many went. */
export async function dropLongRemoved(ctx: MutationCtx, limit: number): Promise<number> {
  const rows = await ctx.db
    .query('canvasShapes')
    .withIndex('by_removedAt', (q) => q.gt('removedAt', 0).lt('removedAt', Date.now() - REMOVED_LIFE_MS))
    .take(limit)
  for (const { _id, fileId, json } of rows) {
    await ctx.db.delete(_id)
    const head = await findCanvasHead(ctx, fileId)
    if (head) await ctx.db.patch(head._id, { shapeCount: head.shapeCount - 1, size: head.size - utf8Length(json) })
  }
  return rows.length
}

/** On a full canvas these give way to what is drawn now. */
export function longestRemoved(ctx: QueryCtx, fileId: Id<'files'>, limit: number) {
  const removed = ctx.db
    .query('canvasShapes')
    .withIndex('by_file_removedAt', (q) => q.eq('fileId', fileId).gt('removedAt', 0))
  return takeFitting(removed, limit, MAX_BYTES_AT_ONCE)
}

/** Gives how many went. */
export async function dropShapesOf(ctx: MutationCtx, fileId: Id<'files'>, limit: number): Promise<number> {
  const head = await findCanvasHead(ctx, fileId)
  if (head) await ctx.db.delete(head._id)
  const rows = await ctx.db
    .query('canvasShapes')
    .withIndex('by_file_order', (q) => q.eq('fileId', fileId))
    .take(limit)
  for (const row of rows) await ctx.db.delete(row._id)
  return rows.length
}
