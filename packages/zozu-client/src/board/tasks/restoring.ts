import type { TaskCard } from '../sides/room'
import { adopt, baselineNeedsKey, baselineTextKeyFromBoardText } from './adoption'
import { reconcileDependentsForReopenedBoardTask, releaseZozuDependents } from './dependents'
import { isOpen } from './needs'
import { type BoardTask, probeLiveBoardTask, probePostedBoardTask } from './probes'
import type { Mapping } from './taskMemory'
import type { TaskRun } from './taskRun'
import { formatVarloTaskTextForBoard } from './taskText'

const PROBE_BATCH_SIZE = 8

interface Twins {
  task: TaskCard
  mapping: Mapping
  live?: BoardTask
  /** For a task that came from the board. */
  marker?: { completed: boolean }
}

/** With a state file: finds the twins that were made just before a crash, and never saved. */
export async function restoreResumed(tasks: TaskRun): Promise<void> {
  const { byVarloId, seenVarloTaskIds, historicalVarloTaskIds } = tasks.memory
  const unhandled = (await tasks.readTasks()).filter(
    ({ taskId }) => !byVarloId.has(taskId) && (!seenVarloTaskIds.has(taskId) || historicalVarloTaskIds.has(taskId)),
  )
  for (const { task, mapping, live, marker } of await findTwins(tasks, unhandled, () => true)) {
    const { boardTaskId } = mapping
    if (marker?.completed) tasks.memory.completedBoardTaskIds.add(boardTaskId)
    mapping.needsKey = baselineNeedsKey(tasks, task, live)
    mapping.textKey =
      (!marker && live?.text?.trim()) || baselineTextKeyFromBoardText(tasks, task, boardTaskId, live?.text)
    // Nobody can tell who wrote what stands there.
    mapping.inboundText = formatVarloTaskTextForBoard(task, tasks.linkTo(boardTaskId))
    mapping.needsReconcile = true
    // Nobody on the board needs to hear of a close that it has already.
    if (live?.task?.state === 'completed' && !isOpen(task))
      Object.assign(mapping, { column: task.column, closed: true })
  }
}

/** Without one: twins of an earlier life are joined again, and every other task stays in the room until it is needed. */
export async function restoreFirst(tasks: TaskRun): Promise<void> {
  const { memory } = tasks
  const list = await tasks.readTasks()
  for (const { taskId } of list) {
    memory.seenVarloTaskIds.add(taskId)
    memory.historicalVarloTaskIds.add(taskId)
  }
  const found = await findTwins(tasks, list, isOpen)
  for (const twins of found) await catchUpOnState(tasks, twins, list)
  const present = new Map((found.length > 0 ? await tasks.readTasks() : []).map((task) => [task.taskId, task]))
  for (const { mapping, live, task: before } of found) {
    const task = present.get(before.taskId) ?? before
    Object.assign(mapping, {
      column: task.column,
      closed: !isOpen(task),
      needsKey: baselineNeedsKey(tasks, task, live),
      textKey: formatVarloTaskTextForBoard(task, tasks.linkTo(mapping.boardTaskId)),
    })
  }
}

/**
 * A task from the board carries its marker; one from the room is on the board under its client id. Nothing is joined
 * before all have answered, so that a start that fails here saves no mapping without its baseline.
 */
async function findTwins(tasks: TaskRun, list: TaskCard[], mayBePosted: (task: TaskCard) => boolean): Promise<Twins[]> {
  const marked = new Map<string, Pick<Twins, 'task' | 'marker'>>()
  const candidates: TaskCard[] = []
  for (const task of list) {
    const marker = tasks.freeMarkerOf(task)
    if (marker && !marked.has(marker.boardTaskId)) marked.set(marker.boardTaskId, { task, marker })
    else if (mayBePosted(task)) candidates.push(task)
  }
  const probed = [
    ...(await inBatches([...marked], async ([id, twin]) => ({
      ...twin,
      id,
      live: await probeLiveBoardTask(tasks, id),
    }))),
    ...(await inBatches(candidates, async (task) => {
      const live = await probePostedBoardTask(tasks, task.taskId)
      return { task, id: live?.id, live }
    })),
  ]
  return probed.flatMap(({ id, ...twins }) =>
    id && !tasks.memory.byBoardId.has(id)
      ? { ...twins, mapping: adopt(tasks, twins.task, id, twins.live?.task?.state) }
      : [],
  )
}

/** Applies a completion or a reopening that the room has missed. */
async function catchUpOnState(tasks: TaskRun, { task, mapping, live, marker }: Twins, list: TaskCard[]): Promise<void> {
  const state = live?.task?.state
  if (!state) return
  const isCompleted = state === 'completed'
  const isNews = isCompleted !== (marker?.completed ?? false)
  if (isNews && isOpen(task)) {
    await tasks.unlessRefused(() => tasks.writeStatus(task.taskId, tasks.linkTo(mapping.boardTaskId), state))
  }
  const isNeeded = () =>
    list.some((other) => isOpen(other) && other.needs?.some(({ taskId }) => taskId === task.taskId))
  if (isCompleted && isNeeded()) await releaseZozuDependents(tasks, mapping)
  if (!isCompleted && isNews) await reconcileDependentsForReopenedBoardTask(tasks, mapping)
}

async function inBatches<Item, Result>(items: Item[], probe: (item: Item) => Promise<Result>): Promise<Result[]> {
  const results: Result[] = []
  for (let start = 0; start < items.length; start += PROBE_BATCH_SIZE) {
    results.push(...(await Promise.all(items.slice(start, start + PROBE_BATCH_SIZE).map(probe))))
  }
  return results
}
