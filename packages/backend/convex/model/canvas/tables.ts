import { defineTable } from 'convex/server'
import { v } from 'convex/values'
import { lastSaveFields } from '../files/tables'

const fileId = v.id('files')

export const canvasTables = {
  canvasHeads: defineTable({
    fileId,
    /** Rises with each save in which a shape won. */
    revision: v.number(),
    shapeCount: v.number(),
    ...lastSaveFields,
  }).index('by_file', ['fileId']),

  canvasShapes: defineTable({
    fileId,
    shapeId: v.string(),
    version: v.number(),
    versionNonce: v.number(),
    order: v.string(),
    revision: v.number(),
    removedAt: v.optional(v.number()),
    json: v.string(),
  })
    .index('by_file_order', ['fileId', 'order'])
    .index('by_file_shape', ['fileId', 'shapeId'])
    .index('by_file_revision', ['fileId', 'revision'])
    .index('by_file_removedAt', ['fileId', 'removedAt'])
    .index('by_removedAt', ['removedAt']),
}
