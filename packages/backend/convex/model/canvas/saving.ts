import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { type CanvasShape, isShape, MAX_SHAPES_AT_ONCE, shapeProblem, utf8Length, wins } from '../../lib/canvasShapes'
import { mergedShape } from '../../lib/shapeEdits'
import type { FileRow } from '../files/files'
import { catchUpSoon } from '../files/lastSave'
import { refuse } from '../functions/refuse'
import { nextNumber } from '../numbers'
import { longestRemoved } from './forgetting'
import { findCanvasHead, MAX_SCENE_BYTES, MAX_SHAPES } from './scene'

const MAX_ORDER_LENGTH = 500

type Shape = CanvasShape & Record<string, unknown>

/** Of several versions of one shape, the one that wins. */
export function requireShapes(values: unknown[], limit: number): Shape[] {
  if (values.length > limit) refuse('invalid', `Pass at most ${limit} shapes at once.`)
  const problem = values.map(shapeProblem).find(Boolean)
  if (problem) refuse('invalid', problem)
  const shapes = new Map<string, Shape>()
  for (const shape of values.filter(isShape)) if (wins(shape, shapes.get(shape.id))) shapes.set(shape.id, shape)
  return [...shapes.values()]
}

/** Gives the canvas's revision. It writes nothing when no shape wins, or every open canvas would read again. */
export async function mergeShapes(ctx: MutationCtx, member: Doc<'members'>, file: FileRow, shapes: Shape[]) {
  const fileId = file._id
  const head = await findCanvasHead(ctx, fileId)
  const winners = await winnersAmong(ctx, fileId, shapes)
  let { revision = 0, shapeCount = 0, size = 0 } = head ?? {}
  if (winners.length === 0) return revision
  for (const { kept, json } of winners) {
    shapeCount += kept ? 0 : 1
    size += utf8Length(json) - utf8Length(kept?.json ?? '')
  }
  const isFull = () => shapeCount > MAX_SHAPES || size > MAX_SCENE_BYTES
  const removed = isFull() ? await longestRemoved(ctx, fileId, Math.max(MAX_SHAPES_AT_ONCE, winners.length)) : []
  const givingWay = removed.filter(({ _id }) => !winners.some(({ kept }) => kept?._id === _id))
  for (const { json } of givingWay) {
    shapeCount--
    size -= utf8Length(json)
  }
  if (isFull()) refuse('invalid', 'This canvas is full. Start a new one.')

  for (const { _id } of givingWay) await ctx.db.delete(_id)
  revision = nextNumber(revision)
  const updatedAt = Date.now()
  for (const [position, { shape, kept, json }] of winners.entries()) {
    const { id: shapeId, version, versionNonce, index, isDeleted } = shape
    const order =
      typeof index === 'string' && index.length <= MAX_ORDER_LENGTH
        ? index
        : (kept?.order ?? orderOfArrival(revision, position))
    const row = {
      fileId,
      shapeId,
      version,
      versionNonce,
      order,
      revision,
      json,
      removedAt: isDeleted ? updatedAt : undefined,
    }
    await (kept ? ctx.db.replace(kept._id, row) : ctx.db.insert('canvasShapes', row))
  }
  const fields = { fileId, revision, shapeCount, size, updatedBy: member._id, updatedAt }
  await (head ? ctx.db.replace(head._id, fields) : ctx.db.insert('canvasHeads', fields))
  await catchUpSoon(ctx, file, head)
  return revision
}

async function winnersAmong(ctx: QueryCtx, fileId: Id<'files'>, shapes: Shape[]) {
  const entries = await Promise.all(
    shapes.map(async (saved) => {
      const kept = await ctx.db
        .query('canvasShapes')
        .withIndex('by_file_shape', (q) => q.eq('fileId', fileId).eq('shapeId', saved.id))
        .first()
      const both: Shape = kept ? mergedShape(JSON.parse(kept.json), saved) : saved
      // Each may be as large as a shape can be.
      const shape = shapeProblem(both) ? saved : both
      return { shape, json: JSON.stringify(shape), kept }
    }),
  )
  return entries.filter(({ shape, kept }) => wins(shape, kept))
}

/** After every index that the whiteboard gives, which are made of letters and digits. */
function orderOfArrival(revision: number, position: number): string {
  return `~${String(revision).padStart(12, '0')}${String(position).padStart(4, '0')}`
}
