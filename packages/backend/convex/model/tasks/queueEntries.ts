import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'

export function findQueueEntry(ctx: QueryCtx, taskId: Id<'tasks'>): Promise<Doc<'taskQueue'> | null> {
  return ctx.db
    .query('taskQueue')
    .withIndex('by_task', (q) => q.eq('taskId', taskId))
    .first()
}
