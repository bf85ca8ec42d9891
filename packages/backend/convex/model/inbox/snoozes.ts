import { internal } from '../../_generated/api'
import type { Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { refuse } from '../functions/refuse'
import { MAX_MEMBERS } from '../members/members'
import type { WorkItem } from '../tasks/workChanged'

const MAX_SNOOZES = 2_000
const LONGEST_SNOOZE_MS = 366 * DAY_MS

export async function snoozeItem(ctx: MutationCtx, memberId: Id<'members'>, item: WorkItem, until: number) {
  if (until <= Date.now()) return
  if (until > Date.now() + LONGEST_SNOOZE_MS) refuse('invalid', 'Snooze for at most a year.')
  await dropSnoozes(ctx, item, memberId)
  const snoozeId = await ctx.db.insert('snoozes', { ...item, memberId, until })
  await ctx.scheduler.runAt(until, internal.inbox.endSnooze, { snoozeId })
}

/** Everyone's, or only one member's. */
export async function dropSnoozes(ctx: MutationCtx, { taskId, runId }: WorkItem, memberId?: Id<'members'>) {
  const snoozes = await ctx.db
    .query('snoozes')
    .withIndex('by_item', (q) => q.eq('taskId', taskId).eq('runId', runId))
    .take(MAX_MEMBERS)
  for (const snooze of snoozes) if (!memberId || snooze.memberId === memberId) await ctx.db.delete(snooze._id)
}

/** The ids of the tasks and runs that a member has put off. */
export async function snoozedBy(ctx: QueryCtx, memberId: Id<'members'>): Promise<Set<string | undefined>> {
  const snoozes = await ctx.db
    .query('snoozes')
    .withIndex('by_member', (q) => q.eq('memberId', memberId))
    .take(MAX_SNOOZES)
  return new Set(snoozes.map((snooze) => snooze.taskId ?? snooze.runId))
}
