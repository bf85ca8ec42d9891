import type { Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import type { CanvasShape } from '../../lib/canvasShapes'

// A scene is one list in one answer.
export const MAX_SHAPES = 8000
export const MAX_SCENE_BYTES = 8 * 1024 * 1024

export interface Scene {
  elements: CanvasShape[]
  revision: number
}

export function findCanvasHead(ctx: QueryCtx, fileId: Id<'files'>) {
  return ctx.db
    .query('canvasHeads')
    .withIndex('by_file', (q) => q.eq('fileId', fileId))
    .first()
}

/** In drawing order. With `since`, only the shapes that were saved after that revision. */
export async function sceneOf(ctx: QueryCtx, fileId: Id<'files'>, since?: number): Promise<Scene> {
  const shapes = ctx.db.query('canvasShapes')
  const wanted =
    since === undefined
      ? shapes.withIndex('by_file_order', (q) => q.eq('fileId', fileId))
      : shapes.withIndex('by_file_revision', (q) => q.eq('fileId', fileId).gt('revision', since))
  const rows = await wanted.take(MAX_SHAPES)
  rows.sort((a, b) => Number(a.order > b.order) - Number(a.order < b.order))
  return {
    elements: rows.map((row) => JSON.parse(row.json)),
    revision: (await findCanvasHead(ctx, fileId))?.revision ?? 0,
  }
}
