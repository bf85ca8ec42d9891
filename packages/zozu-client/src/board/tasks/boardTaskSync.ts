import type { Run, TaskLane } from '../run'
import { readTasks } from '../sides/room'
import type { TaskSyncState } from '../state/format'
import { reconcilePendingCreates } from './boardCreates'
import { handleBoardEvent } from './boardTaskEvents'
import { enqueueTasksSnapshot, processTasksSnapshot } from './forwarding'
import { restoreFirst, restoreResumed } from './restoring'
import { TaskRun } from './taskRun'

export interface BoardTaskBridge extends TaskLane {
  /** First of all, before any event. */
  restore(): Promise<void>
  /** Once the board's missed events are replayed. */
  startLive(): Promise<void>
  /** Nothing while a first start is still looking around: cut short, it has to be a first start again. */
  exportState(): TaskSyncState | undefined
  /** After the run's stop. It ends the watch and waits for the pass under way. */
  stop(): Promise<unknown>
}

/** Mirrors the board channel's tasks with those of the team, or of one project. */
export function createBoardTaskBridge(run: Run, saved: TaskSyncState | undefined): BoardTaskBridge {
  const tasks = new TaskRun(run, saved)
  const { projectId } = run.options
  let isInitialized = saved !== undefined
  let unwatch = () => {}

  return {
    async restore() {
      await (saved ? restoreResumed(tasks) : restoreFirst(tasks))
      isInitialized = true
      run.save()
    },

    async startLive() {
      run.signal.throwIfAborted()
      for (const mapping of tasks.memory.byVarloId.values()) mapping.needsReconcile = undefined
      tasks.isLive = true
      if (tasks.memory.byVarloId.size > 0 || saved) {
        await tasks.taskChain.run(async () => processTasksSnapshot(tasks, await tasks.readTasks()))
        await run.stateWriter.flush()
      }
      unwatch = run.room.watch(
        'tasks.board',
        { ...(projectId && { projectId }), includeClosed: true },
        (result) => enqueueTasksSnapshot(tasks, readTasks(result)),
        (error) => run.report(error),
      )
    },

    handleBoardEvent: (event) => handleBoardEvent(tasks, event),
    reconcilePendingCreates: () => tasks.turns.run(() => reconcilePendingCreates(tasks)),
    exportState: () => (isInitialized ? tasks.memory.export(projectId) : undefined),

    stop() {
      unwatch()
      return tasks.taskChain.settled()
    },
  }
}
