import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { logActivity } from '../activity/activity'
import type { Asker } from '../agents/tables'
import { refuse } from '../functions/refuse'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import { changeRun } from '../runs/lifecycle'
import { requireAllowedStart } from '../runs/startChecks'
import { stopWork } from '../runs/stopping'
import type { MachineStart } from '../runs/tables'
import { dropEntry, entriesOn, MAX_QUEUED, tryQueue } from './queue'
import { findQueueEntry } from './queueEntries'
import { requireShared } from './tasks'
import { workChanged } from './workChanged'

export async function queueTask(ctx: MutationCtx, asker: Asker, task: Doc<'tasks'>, start: MachineStart) {
  const { memberId: queuedBy, madeWith } = asker
  const member = await getMember(ctx, queuedBy)
  const { _id: taskId, teamId } = task
  if (task.closedAt !== undefined) refuse('conflict', 'This task is closed: a run was kept.')
  requireShared(task)
  const { _id: machineId, name } = await requireAllowedStart(ctx, member, start)
  const others = (await entriesOn(ctx, machineId)).filter((entry) => entry.taskId !== taskId)
  if (others.length >= MAX_QUEUED) refuse('conflict', `${MAX_QUEUED} tasks wait for ${name} already.`)

  await unqueueTask(ctx, member, taskId)
  await ctx.db.insert('taskQueue', { teamId, taskId, machineId, queuedBy, madeWith, start, createdAt: Date.now() })
  await workChanged(ctx, { taskId }, { moved: true })
  await logActivity(ctx, member, 'task.queued', taskId)
  await tryQueue(ctx, machineId)
}

/** True when it was in one. */
export async function unqueueTask(ctx: MutationCtx, member: Doc<'members'>, taskId: Id<'tasks'>): Promise<boolean> {
  const entry = await findQueueEntry(ctx, taskId)
  if (!entry) return false
  await dropEntry(ctx, entry)
  const run = entry.runId && (await getRow(ctx, entry.runId))
  if (!run || run.endedAt !== undefined) return true
  // The task stands again where it stood before.
  await changeRun(ctx, run, { unqueued: true })
  // Its machine may sleep, and would begin it hours later.
  await stopWork(ctx, member, run)
  return true
}
