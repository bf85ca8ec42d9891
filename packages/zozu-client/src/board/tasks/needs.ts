import type { TaskCard } from '../sides/room'

/** A set of prerequisites as one text, so that equal sets compare equal. */
export function canonicalNeedsKey(ids: string[]): string {
  return [...new Set(ids)].sort().join(',')
}

export function removeNeedFromKey(key: string, id: string): string {
  return canonicalNeedsKey(key.split(',').filter((need) => need && need !== id))
}

export function addNeedToKey(key: string, id: string): string {
  return canonicalNeedsKey([...key.split(',').filter(Boolean), id])
}

/** Prerequisites move ahead of their dependents; otherwise the order stays. */
export function orderTasksForSync<Task extends Pick<TaskCard, 'taskId' | 'needs'>>(tasks: Task[]): Task[] {
  const unvisited = new Map(tasks.map((task) => [task.taskId, task]))
  const ordered: Task[] = []
  function visit({ taskId }: { taskId: string }): void {
    const task = unvisited.get(taskId)
    if (!task) return
    unvisited.delete(taskId)
    task.needs?.forEach(visit)
    ordered.push(task)
  }
  tasks.forEach(visit)
  return ordered
}

export function isOpen(task: TaskCard): boolean {
  return task.closedAt === undefined
}
