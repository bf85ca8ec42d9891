import type { TaskCard } from '../sides/room'
import { canonicalNeedsKey, isOpen } from './needs'
import type { BoardTask } from './probes'
import type { Mapping } from './taskMemory'
import type { TaskRun } from './taskRun'
import { extractTaskTitle, formatVarloTaskTextForBoard, upsertBoardStatusFooter } from './taskText'

/** Joins two tasks that were twins before, but whose mapping was lost. */
export function adopt(tasks: TaskRun, task: TaskCard, boardTaskId: string, boardState?: string): Mapping {
  tasks.run.save()
  return tasks.memory.map({ boardTaskId, varloTaskId: task.taskId, title: task.title }, boardState)
}

/** What the board holds, where it tells: whatever the room has beyond that is then sent. */
export function baselineNeedsKey({ memory }: TaskRun, task: TaskCard, live: BoardTask | undefined): string {
  const needs = live?.task?.state === 'completed' ? undefined : live?.task?.needs
  return needs ? canonicalNeedsKey(memory.unfinished(needs)) : memory.needsKeyOf(task)
}

/** The text key that the room would show if it held exactly the board's text. */
export function baselineTextKeyFromBoardText(tasks: TaskRun, task: TaskCard, boardTaskId: string, text?: string) {
  const link = tasks.linkTo(boardTaskId)
  if (text === undefined) return formatVarloTaskTextForBoard(task, link)
  const description = upsertBoardStatusFooter(text, link, 'open')
  return formatVarloTaskTextForBoard({ title: extractTaskTitle(text, boardTaskId), description }, link)
}

/** Brings in the tasks from before the first start that a mirrored task waits for, or it would wait for ever. */
export function promoteNeededHistoricalTasks(tasks: TaskRun, snapshot: Map<string, TaskCard>): void {
  const { historicalVarloTaskIds, seenVarloTaskIds, byVarloId } = tasks.memory
  const active = new Set(
    [...snapshot.values()].filter((task) => isOpen(task) && !historicalVarloTaskIds.has(task.taskId)),
  )
  // The loop also visits what is added on its way.
  for (const { needs = [] } of active) {
    for (const { taskId, closed } of needs) {
      const needed = snapshot.get(taskId)
      if (closed || !needed || !isOpen(needed) || byVarloId.has(taskId) || !historicalVarloTaskIds.has(taskId)) continue
      const marker = tasks.freeMarkerOf(needed)
      if (marker) {
        const mapping = adopt(tasks, needed, marker.boardTaskId)
        mapping.column = needed.column
        mapping.needsKey = tasks.memory.needsKeyOf(needed)
        continue
      }
      historicalVarloTaskIds.delete(taskId)
      seenVarloTaskIds.delete(taskId)
      tasks.reconcileBeforeCreateIds.add(taskId)
      tasks.run.save()
      active.add(needed)
    }
  }
}
