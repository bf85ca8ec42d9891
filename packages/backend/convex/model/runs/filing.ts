import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuse } from '../call/refuse'
import { canRead, getChannel } from '../channels/access'
import { isKeptByItsPerson } from '../machines/machines'
import { getRow } from '../rows'
import { closeBarredViews } from '../spaces/views'
import { createTask } from '../tasks/creating'
import { requireTask } from '../tasks/tasks'
import { workChanged } from '../tasks/workChanged'
import { changeRun } from './lifecycle'

interface Filing {
  taskId?: Id<'tasks'>
  newTask?: { title: string; projectId?: Id<'projects'> }
}

export async function fileRun(ctx: MutationCtx, member: Doc<'members'>, run: Doc<'runs'>, { taskId, newTask }: Filing) {
  if (run.taskId) refuse('conflict', 'This run already has a task.')
  const chosenId = taskId && newTask ? undefined : (taskId ?? (newTask && (await createTask(ctx, member, newTask))))
  const task = await requireTask(ctx, member, chosenId ?? refuse('invalid', 'Pass either taskId or newTask.'))
  if (task.closedAt !== undefined) refuse('conflict', 'This task is closed.')
  await requireStaysInSight(ctx, run, task)

  await changeRun(ctx, run, { taskId: task._id, taskChannelId: task.channelId, settledAt: undefined })
  if (run.terminalId) await ctx.db.patch(run.terminalId, { title: task.title, taskChannelId: task.channelId })
  if (run.spaceId) await closeBarredViews(ctx, { spaceId: run.spaceId })
  await workChanged(ctx, { taskId: task._id }, { moved: true })
  return task._id
}

/** Under a private task the run would go on at someone's own computer where they can't see it. */
async function requireStaysInSight(ctx: QueryCtx, { machineId }: Doc<'runs'>, { channelId }: Doc<'tasks'>) {
  const machine = machineId && (await getRow(ctx, machineId))
  if (!channelId || !machine?.ownerId || !isKeptByItsPerson(machine)) return
  if (await canRead(ctx, machine.ownerId, await getChannel(ctx, channelId))) return
  refuse('forbidden', `Whoever ${machine.name} belongs to can't see that task. Choose one that they can.`)
}
