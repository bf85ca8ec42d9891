import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { updateInbox } from '../inbox/items'
import { isFirstIn } from '../once'
import { differs, getRow } from '../rows'
import { personBehind } from '../runs/rights'
import { isWaiting, runsOfTask } from '../runs/runs'
import { findQueueEntry } from './queueEntries'
import { placeOnBoard, stateOf } from './workState'

// Each function that runs has a scheduler of its own.
const changingMany = new WeakSet<MutationCtx['scheduler']>()

/** What boards and Inboxes list: a task, or a run that has none. */
export type WorkItem = { taskId: Id<'tasks'>; runId?: undefined } | { runId: Id<'runs'>; taskId?: undefined }

export function itemOf(run: Doc<'runs'>): WorkItem {
  return run.taskId ? { taskId: run.taskId } : { runId: run._id }
}

/**
 * For a function that is about to change many runs or tasks. Each change of a task reads all of its runs, so here it
 * follows in a call of its own, once, however many of them have changed.
 */
export function changesMany({ scheduler }: MutationCtx): void {
  changingMany.add(scheduler)
}

/**
 * Turns work into what people see, writing only what differs. `moved` says that a run was added or took a new state or
 * prompt: work that moves comes back to people who had settled it.
 */
export async function workChanged(ctx: MutationCtx, item: WorkItem, { moved = false } = {}): Promise<void> {
  const { taskId } = item
  if (taskId === undefined) return loneRunChanged(ctx, await getRow(ctx, item.runId))
  if (!changingMany.has(ctx.scheduler)) return taskChanged(ctx, await getRow(ctx, taskId), moved)
  if (isFirstIn(ctx, `${taskId} moved: ${moved}`))
    await ctx.scheduler.runAfter(0, internal.tasks.showChange, { taskId, moved })
}

/** Always a new value: by it a window knows that a settle which it still holds back is out of date. */
export function nextWorkTime(task: Doc<'tasks'>): number {
  return Math.max(Date.now(), task.workChangedAt + 1)
}

async function taskChanged(ctx: MutationCtx, task: Doc<'tasks'>, moved: boolean): Promise<void> {
  const runs = await runsOfTask(ctx, task._id)
  const settledAt = moved ? undefined : task.settledAt
  const workers = runs
    .flatMap((run) => [run.startedBy, run.driver, run.givenTo])
    .filter((memberId) => memberId !== undefined)
  const fields = {
    ...placeOnBoard(stateOf(runs), { ...task, settledAt }),
    settledAt,
    workerIds: [...new Set(workers)],
    workChangedAt: moved ? nextWorkTime(task) : task.workChangedAt,
  }
  if (differs(task, fields)) await ctx.db.patch(task._id, fields)
  const queuedAt = (await findQueueEntry(ctx, task._id))?.createdAt
  await updateInbox(ctx, { taskId: task._id }, { ...task, runs, queuedAt, isSettled: settledAt !== undefined })
}

async function loneRunChanged(ctx: MutationCtx, run: Doc<'runs'>): Promise<void> {
  const ownerId = await personBehind(ctx, run)
  if (!run.teamId || !ownerId) return
  // Once filed it is listed with its task; one that came from a chat is answered there, unless it waits.
  const isListed = !run.taskId && (!run.place || isWaiting(run))
  const work = { teamId: run.teamId, ownerId, runs: isListed ? [run] : [], isSettled: run.settledAt !== undefined }
  await updateInbox(ctx, { runId: run._id }, work)
}
