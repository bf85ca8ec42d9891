/*
 * Carries changes of the room's tasks over to the board. Passes run one after another on
 * `taskChain`, and within a pass each task takes its own turn on `turns`, prerequisites before
 * dependents. A task with a mapping is compared with what was last synced, and only differences
 * are sent; one without is matched to an existing twin or may be created on the board. Deferred
 * and failed tasks cause another pass, while blocked ones do not.
 */
import type { TaskCard } from '../sides/room'
import { adopt, baselineNeedsKey, baselineTextKeyFromBoardText, promoteNeededHistoricalTasks } from './adoption'
import { createOnBoard, lookUpBeforeCreate, reconcilePendingCreates } from './boardCreates'
import { releaseCompletedBoardNeedsOnZozuTask } from './dependents'
import { registerInboundBoardTask } from './importing'
import { isOpen, orderTasksForSync } from './needs'
import { probeLiveBoardTask } from './probes'
import type { Mapping } from './taskMemory'
import type { TaskRun } from './taskRun'
import { formatVarloTaskTextForBoard } from './taskText'
import { isNewlyClosed, sendNeeds, sendStatus, sendText } from './zozuTaskChanges'

type Snapshot = Map<string, TaskCard>

/** A deferred task waits for something under way, and is tried again soon. A blocked one waits for a change. */
type Outcome = 'ok' | 'deferred' | 'blocked'

/** Queues a pass over the room's tasks: over this list, or over what the room has when its turn comes. */
export function enqueueTasksSnapshot(tasks: TaskRun, list?: TaskCard[]): void {
  tasks.taskChain
    .run(async () => processTasksSnapshot(tasks, list ?? (await tasks.readTasks())))
    .then(() => tasks.run.troubles.succeeded('tasks'))
    .catch((error) => {
      tasks.run.troubles.failed('tasks', error)
      scheduleZozuRetry(tasks)
    })
}

/** Sends the board each task's difference from what was last synced, prerequisites first. */
export async function processTasksSnapshot(tasks: TaskRun, list: TaskCard[]): Promise<void> {
  const snapshot = new Map(list.map((task) => [task.taskId, task]))
  await tasks.turns.run(async () => promoteNeededHistoricalTasks(tasks, snapshot))
  let needsRetry = false
  for (const task of orderTasksForSync(list)) {
    if (tasks.run.isStopped) return
    try {
      // The turn is given back between tasks, so other work on `turns` can come in and the
      // snapshot may grow stale during the pass.
      if ((await tasks.turns.run(() => forwardZozuTask(tasks, task, snapshot))) === 'deferred') needsRetry = true
      tasks.run.troubles.succeeded(task.taskId)
    } catch (error) {
      tasks.run.troubles.failed(task.taskId, error)
      needsRetry = true
    }
  }
  if (needsRetry) scheduleZozuRetry(tasks)
  else tasks.retry.reset()
}

function scheduleZozuRetry(tasks: TaskRun): void {
  tasks.retry.schedule(() => enqueueTasksSnapshot(tasks))
}

async function forwardZozuTask(tasks: TaskRun, task: TaskCard, snapshot: Snapshot): Promise<Outcome> {
  const { byVarloId } = tasks.memory
  if (tasks.pendingBoardCreates.has(task.taskId)) await reconcilePendingCreates(tasks)
  if (!byVarloId.has(task.taskId)) await findTwin(tasks, task)
  const mapping = byVarloId.get(task.taskId)
  if (!mapping) return forwardNewTask(tasks, task, snapshot)
  // A mapping without a text baseline takes the snapshot's text as one, so its text does not count
  // as a difference here.
  mapping.textKey ??= textKeyOf(tasks, mapping, task)
  if (!differs(tasks, mapping, task)) return 'ok'
  // The snapshot may be older than the bridge's own last write, which must not be undone.
  const present = await tasks.unlessRefused(() => tasks.run.room.task(task.taskId))
  return present ? forwardChanges(tasks, mapping, present, snapshot) : 'ok'
}

async function findTwin(tasks: TaskRun, task: TaskCard): Promise<void> {
  const marker = tasks.markerOf(task)
  const inbound = marker && tasks.pendingInboundCreates.get(marker.boardTaskId)
  // The create in the room got no clear answer, yet here is a task with its marker, so it did go
  // through. `markerOf` checks only the board's origin, hence the look at the channel.
  if (inbound && inbound.link.channel === marker.channel) return registerInboundBoardTask(tasks, inbound, task.taskId)
  if (marker && tasks.freeMarkerOf(task)) {
    const live = await probeLiveBoardTask(tasks, marker.boardTaskId)
    // The room's present column and closed state become the baseline, so joining the two does not
    // itself count as a move. A twin that could not be read is adopted as well, with no state.
    Object.assign(adopt(tasks, task, marker.boardTaskId, live?.task?.state), {
      column: task.column,
      closed: !isOpen(task),
      needsKey: baselineNeedsKey(tasks, task, live),
      textKey: baselineTextKeyFromBoardText(tasks, task, marker.boardTaskId, live?.text),
      inboundText: formatVarloTaskTextForBoard(task, tasks.linkTo(marker.boardTaskId)),
    })
  } else if (tasks.reconcileBeforeCreateIds.has(task.taskId)) await lookUpBeforeCreate(tasks, task)
}

async function forwardNewTask(tasks: TaskRun, task: TaskCard, snapshot: Snapshot): Promise<Outcome> {
  const { seenVarloTaskIds } = tasks.memory
  if (seenVarloTaskIds.has(task.taskId)) return 'ok'
  if (!isOpen(task)) {
    seenVarloTaskIds.add(task.taskId)
    tasks.run.save()
    return 'ok'
  }
  const outcome =
    tasks.pendingInboundCreates.size > 0 ? 'deferred' : classifyUnmappedPrerequisites(tasks, task, snapshot)
  if (outcome !== 'ok') return outcome
  await createOnBoard(tasks, task)
  await releaseCompletedBoardNeedsOnZozuTask(tasks, task)
  return 'ok'
}

function differs(tasks: TaskRun, mapping: Mapping, task: TaskCard): boolean {
  const { memory } = tasks
  if (hasMoved(mapping, task) || mapping.textKey !== textKeyOf(tasks, mapping, task)) return true
  if (!isOpen(task)) return false
  // `needsDiffer` can't see a need that the board has finished but the room has not, as the key
  // leaves it out; that need is looked for separately.
  return needsDiffer(tasks, mapping, task) || memory.findCompletedBoardNeedsInZozu(task).length > 0
}

async function forwardChanges(tasks: TaskRun, mapping: Mapping, task: TaskCard, snapshot: Snapshot): Promise<Outcome> {
  await releaseCompletedBoardNeedsOnZozuTask(tasks, task)
  const textKey = textKeyOf(tasks, mapping, task)
  if (textKey !== mapping.textKey) await sendText(tasks, mapping, task, textKey)
  const waitsForClose = hasPendingClosedPrerequisite(tasks, task, snapshot)
  let outcome: Outcome = 'ok'
  if (isOpen(task) && needsDiffer(tasks, mapping, task)) {
    // The needs key drops a closed prerequisite. Say B is closed in the room and its twin b1 is
    // not yet: the key goes from "b1" to "", and sending that would free this task on the board
    // before b1 is closed there.
    outcome = waitsForClose ? 'deferred' : classifyUnmappedPrerequisites(tasks, task, snapshot)
    if (outcome === 'ok') await sendNeeds(tasks, mapping, task)
  }
  if (waitsForClose && isNewlyClosed(tasks, mapping, task)) return 'deferred'
  // A move is sent even when the needs were deferred or blocked; the outcome still tells the pass
  // about the needs.
  if (hasMoved(mapping, task)) await sendStatus(tasks, mapping, task)
  return outcome
}

function textKeyOf(tasks: TaskRun, { boardTaskId }: Mapping, task: TaskCard): string {
  return formatVarloTaskTextForBoard(task, tasks.linkTo(boardTaskId))
}

function needsDiffer({ memory }: TaskRun, mapping: Mapping, task: TaskCard): boolean {
  return mapping.needsKey !== memory.needsKeyOf(task)
}

function hasMoved(mapping: Mapping, task: TaskCard): boolean {
  // `closed` and `isOpen` are opposites, so equal values mean a change: true and true is a
  // reopening, false and false a close not yet sent.
  return mapping.column !== task.column || mapping.closed === isOpen(task)
}

/** Whether a prerequisite's close has yet to reach the board. */
function hasPendingClosedPrerequisite({ memory }: TaskRun, { needs = [] }: TaskCard, snapshot: Snapshot): boolean {
  return needs.some(({ taskId, closed }) => {
    const twin = memory.byVarloId.get(taskId)
    // A need outside the snapshot holds nothing up, nor does one without a twin or one that
    // already counts as completed on the board.
    return closed && snapshot.has(taskId) && twin && !twin.closed && !memory.completedBoardTaskIds.has(twin.boardTaskId)
  })
}

/** A task goes to the board only with all that it waits for. */
function classifyUnmappedPrerequisites({ memory }: TaskRun, { needs = [] }: TaskCard, snapshot: Snapshot): Outcome {
  const unmapped = needs.filter(({ taskId, closed }) => !closed && !memory.byVarloId.has(taskId))
  // One need that a retry can't bring outweighs the rest: with X in the snapshot but unmapped and
  // Y missing from it, the answer is 'blocked', not 'deferred'.
  if (unmapped.some(({ taskId }) => !snapshot.has(taskId) || memory.permanentlyFailedVarloTaskIds.has(taskId))) {
    return 'blocked'
  }
  return unmapped.length > 0 ? 'deferred' : 'ok'
}
