/*
 * Creates board tasks for room tasks and maps each pair once the board's task id is known. A
 * create is held as pending from before its request until it is registered, clearly refused or not
 * found by a later lookup. Creates that are posted or recovered from pending are announced as
 * events, while a task found by the lookup before a create is only mapped.
 */
import type { BoardMessage } from '../sides/boardRecords'
import type { TaskCard } from '../sides/room'
import { canonicalNeedsKey } from './needs'
import { probePostedBoardTask } from './probes'
import type { PendingBoardTaskCreate, TaskRun } from './taskRun'
import { formatVarloTaskTextForBoard } from './taskText'

/** Without a clear answer the create stays pending, and is looked up by its client id before anything else. */
export async function createOnBoard(tasks: TaskRun, task: TaskCard): Promise<void> {
  const { run, memory } = tasks
  const create = createFor(tasks, task)
  tasks.pendingBoardCreates.set(task.taskId, create)
  const answer = await run.board.post('/tasks', {
    channel: run.board.channel,
    text: create.textKey,
    id: tasks.clientIdOf(task.taskId),
    needs: unlessEmpty(create.boardNeeds),
  })
  if (answer.isOk) {
    const body = answer.body()
    const boardTaskId = body.task?.id ?? body.id
    // The create is still pending when this throws, so the next reconcile looks for the task that
    // the board may have made.
    if (!boardTaskId) throw new Error('Vercel Board POST /tasks returned no task id')
    return announce(tasks, create, boardTaskId, { needs: body.task?.task?.needs })
  }
  // A clear refusal leaves nothing to look up, but an uncertain answer keeps the create pending,
  // even though it is thrown below.
  if (!answer.isUncertain) tasks.pendingBoardCreates.delete(task.taskId)
  if (!answer.isPermanent) throw answer.failure('POST /tasks')
  // A permanent refusal is remembered and reported instead of thrown, so this one task doesn't
  // fail the caller's work.
  memory.seenVarloTaskIds.add(task.taskId)
  memory.permanentlyFailedVarloTaskIds.add(task.taskId)
  run.save()
  run.report(answer.failure('POST /tasks'))
}

export async function reconcilePendingCreates(tasks: TaskRun): Promise<void> {
  for (const create of tasks.pendingBoardCreates.values()) {
    // A lookup that throws leaves this create and those after it pending.
    const found = await probePostedBoardTask(tasks, create.varloTaskId)
    if (found) announce(tasks, create, found.id, found.task)
    else tasks.pendingBoardCreates.delete(create.varloTaskId)
  }
}

export async function lookUpBeforeCreate(tasks: TaskRun, task: TaskCard): Promise<void> {
  const found = await probePostedBoardTask(tasks, task.taskId)
  // Cleared only after the lookup has answered, so that a failed lookup is made again.
  tasks.reconcileBeforeCreateIds.delete(task.taskId)
  if (!found) return
  const create = createFor(tasks, task)
  // The mapping takes the text found on the board as its text key, not the room's, so a difference
  // between the two isn't recorded as already sent.
  registerCreatedBoardTask(tasks, { ...create, textKey: found.text?.trim() ?? create.textKey }, found.id, found.task)
}

export function unlessEmpty(ids: string[]): string[] | undefined {
  return ids.length > 0 ? ids : undefined
}

function createFor({ memory }: TaskRun, task: TaskCard): PendingBoardTaskCreate {
  const { taskId: varloTaskId, title, column } = task
  const boardNeeds = memory.mapVarloNeedsToBoard(task)
  return { varloTaskId, title, column, boardNeeds, textKey: formatVarloTaskTextForBoard(task) }
}

function announce(tasks: TaskRun, create: PendingBoardTaskCreate, boardTaskId: string, landed: BoardMessage['task']) {
  const needs = landed?.needs ?? create.boardNeeds
  // A direct answer passes on only its needs, so the state is worked out here: one need gives
  // "waiting", none gives "ready". An empty list from the board counts as an answer and isn't
  // replaced by the needs that were sent.
  const state = landed?.state || (needs.length > 0 ? 'waiting' : 'ready')
  const mapping = registerCreatedBoardTask(tasks, create, boardTaskId, landed)
  tasks.emit('zozu_to_board', 'created', mapping, { state, needs: unlessEmpty(needs) })
}

function registerCreatedBoardTask(
  tasks: TaskRun,
  { boardNeeds, ...create }: PendingBoardTaskCreate,
  boardTaskId: string,
  landed: BoardMessage['task'],
) {
  tasks.pendingBoardCreates.delete(create.varloTaskId)
  tasks.run.save()
  const needsKey = canonicalNeedsKey(landed?.needs ?? boardNeeds)
  return tasks.memory.map({ ...create, boardTaskId, needsKey }, landed?.state)
}
