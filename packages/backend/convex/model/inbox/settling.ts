import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { logActivity } from '../activity/activity'
import { refuse } from '../call/refuse'
import { getRow } from '../rows'
import { changeRun } from '../runs/lifecycle'
import { requireRun } from '../runs/rights'
import { isFinished, runsOfTask } from '../runs/runs'
import { showRun } from '../runs/showRun'
import { openViewer } from '../runs/viewer'
import { requireTask } from '../tasks/tasks'
import { type WorkItem, workChanged } from '../tasks/workChanged'
import { loneRunTitle } from './showInbox'

type Member = Doc<'members'>

export async function requireItem(
  ctx: QueryCtx,
  caller: Member,
  { taskId, runId }: { taskId?: Id<'tasks'>; runId?: Id<'runs'> },
): Promise<WorkItem> {
  if (taskId && !runId) return { taskId: (await requireTask(ctx, caller, taskId))._id }
  if (taskId || !runId) refuse('invalid', 'Pass either taskId or runId.')
  if ((await requireRun(ctx, caller, runId)).taskId) refuse('conflict', 'This run has a task now. Pass its taskId.')
  return { runId }
}

/** A window sends this without looking, maybe twice and days late: so it must never hide work that moved again. */
export async function settleItem(ctx: MutationCtx, member: Member, item: WorkItem): Promise<void> {
  if (item.taskId !== undefined) await settleTask(ctx, member, await getRow(ctx, item.taskId))
  else await settleRun(ctx, member, await getRow(ctx, item.runId))
}

async function settleTask(ctx: MutationCtx, member: Member, task: Doc<'tasks'>): Promise<void> {
  if (!(await runsOfTask(ctx, task._id)).every(isFinished)) refuseWorkedOn(task.title)
  if (task.settledAt !== undefined) return
  await ctx.db.patch(task._id, { settledAt: Date.now() })
  await workChanged(ctx, { taskId: task._id })
  if (!task.channelId) await logActivity(ctx, member, 'task.settled', task._id)
}

async function settleRun(ctx: MutationCtx, member: Member, run: Doc<'runs'>): Promise<void> {
  if (!isFinished(run)) refuseWorkedOn(loneRunTitle((await showRun(openViewer(ctx, member), run)) ?? run))
  await changeRun(ctx, run, { settledAt: run.settledAt ?? Date.now() })
}

function refuseWorkedOn(title: string): never {
  return refuse('conflict', `${title} is being worked on again, so it wasn't settled.`)
}
