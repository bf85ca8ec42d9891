/*
 * Changes the needs of room tasks when a board task is completed or reopened. Releasing searches
 * the room's tasks for dependents, whereas restoring asks the board which open tasks need the
 * reopened one and follows the mappings back to the room. Either way the room is updated first and
 * the event emitted after it, one dependent at a time.
 */
import type { TaskCard } from '../sides/room'
import { addNeedToKey, isOpen } from './needs'
import type { Mapping } from './taskMemory'
import type { TaskRun } from './taskRun'

// A task that the board has completed stays open in the room. So that the room's queue doesn't wait for it,
// it is taken off the needs of other tasks, and put back when the board reopens it.

export async function releaseZozuDependents(tasks: TaskRun, completed: Mapping): Promise<void> {
  for (const task of await tasks.readTasks(false)) {
    const isDependent = task.needs?.some(({ taskId }) => taskId === completed.varloTaskId)
    if (isDependent) await removeNeeds(tasks, task, [completed.varloTaskId], completed.boardTaskId)
  }
}

export async function releaseCompletedBoardNeedsOnZozuTask(tasks: TaskRun, task: TaskCard): Promise<void> {
  const completed = tasks.memory.findCompletedBoardNeedsInZozu(task)
  if (isOpen(task) && completed.length > 0) await removeNeeds(tasks, task, completed, '')
}

export async function reconcileDependentsForReopenedBoardTask(tasks: TaskRun, reopened: Mapping): Promise<void> {
  const { board } = tasks.run
  const query = new URLSearchParams({ channel: board.channel, needs: reopened.boardTaskId, state: 'open' })
  const answer = await board.get(`/tasks?${query}`)
  if (answer.isNotOffered) return
  if (!answer.isOk) {
    const failure = answer.failure(`GET /tasks?needs=${reopened.boardTaskId}`)
    // A failure that may pass is thrown, so that the reopening event comes again; a permanent one
    // is reported, and no need is restored.
    if (!answer.isPermanent) throw failure
    return tasks.run.report(failure)
  }
  for (const { message } of answer.body().tasks ?? []) {
    const dependent = tasks.memory.byBoardId.get(message?.id ?? '')
    // Board tasks without a twin are skipped, as there is no room task to change.
    if (dependent) await tasks.unlessRefused(() => restoreNeed(tasks, dependent, reopened))
  }
}

async function removeNeeds(tasks: TaskRun, task: TaskCard, removed: string[], fallbackBoardId: string): Promise<void> {
  await tasks.unlessRefused(async () => {
    await tasks.update(task.taskId, { removeNeeds: removed })
    // A dependent without a twin has no board id of its own, so the event carries the fallback,
    // which after a completion is the id of the completed board task.
    const boardTaskId = tasks.memory.byVarloId.get(task.taskId)?.boardTaskId ?? fallbackBoardId
    // Worked out from the card as it was read before the update: needs p and q with p removed are
    // reported as q.
    const needs = idsOfNeeds(task).filter((taskId) => !removed.includes(taskId))
    tasks.emit(
      'board_to_zozu',
      'needs_changed',
      { boardTaskId, varloTaskId: task.taskId, title: task.title },
      { needs },
    )
  })
}

async function restoreNeed(tasks: TaskRun, dependent: Mapping, reopened: Mapping): Promise<void> {
  const task = await tasks.run.room.task(dependent.varloTaskId)
  const needs = idsOfNeeds(task)
  // Since the event can come again after a failure halfway, dependents that already have the need
  // back are passed over, without a second update or event.
  if (!isOpen(task) || needs.includes(reopened.varloTaskId)) return
  await tasks.update(task.taskId, { addNeeds: [reopened.varloTaskId] })
  // Needs keys are made of board ids, unlike the room ids sent above. Without this step, the
  // board's next report of the same needs would look like a change to mirrorNeeds.
  dependent.needsKey = addNeedToKey(dependent.needsKey, reopened.boardTaskId)
  const changed = { ...dependent, title: task.title }
  tasks.emit('board_to_zozu', 'needs_changed', changed, { needs: [...needs, reopened.varloTaskId] })
}

function idsOfNeeds({ needs = [] }: TaskCard): string[] {
  return needs.map(({ taskId }) => taskId)
}
