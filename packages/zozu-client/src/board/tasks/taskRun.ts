import { Queue } from '@varlo/protocol/queue'
import type { Args } from '../../client/zozuClient'
import { Backoff } from '../backoff'
import { createKey } from '../keys'
import type { Run } from '../run'
import { isForWantOfScope } from '../scopes'
import { isPermanentZozuError, type TaskCard } from '../sides/room'
import type { TaskSyncState } from '../state/format'
import type { Direction, TaskSyncEvent } from '../syncEvents'
import { type Mapping, TaskMemory } from './taskMemory'
import { type BoardTaskLink, extractBoardTaskLink, normalizeBoardOrigin, upsertBoardStatusFooter } from './taskText'

const FIRST_RETRY_MS = 100

/** A room task whose create on the board got no clear answer yet. */
export interface PendingBoardTaskCreate {
  varloTaskId: string
  title: string
  column: string
  boardNeeds: string[]
  textKey: string
}

/** The same for a board task in the room. A retry sends the very same arguments. */
export interface PendingInboundTaskCreate {
  link: BoardTaskLink
  state: string
  title: string
  description: string
  bridgedBoardNeeds: string[]
  varloNeeds: string[]
}

/** All that the parts of the task bridge share. */
export class TaskRun {
  readonly memory: TaskMemory
  /** One board event or one room task at a time: neither side ever meets a half-made change of the other. */
  readonly turns = new Queue()
  /** One snapshot of the room's tasks at a time. */
  readonly taskChain = new Queue()
  readonly retry: Backoff
  readonly pendingBoardCreates = new Map<string, PendingBoardTaskCreate>()
  readonly pendingInboundCreates = new Map<string, PendingInboundTaskCreate>()
  /** An earlier life of the bridge may have put these on the board. */
  readonly reconcileBeforeCreateIds = new Set<string>()
  readonly #origin: string
  isLive = false

  constructor(
    readonly run: Run,
    saved: TaskSyncState | undefined,
  ) {
    this.memory = new TaskMemory(saved, run.memory.seenBoardIds)
    this.retry = new Backoff(FIRST_RETRY_MS, run.signal)
    this.#origin = normalizeBoardOrigin(run.board.base)
  }

  linkTo(boardTaskId: string, channel = this.run.board.channel): BoardTaskLink {
    return { origin: this.#origin, channel, boardTaskId }
  }

  /** What a room task's marker says, if it names this board. */
  markerOf(task: TaskCard) {
    const link = extractBoardTaskLink(task.description)
    return link?.origin === this.#origin ? link : undefined
  }

  /** The same, if it names a task of the bridged channel that has no twin yet. */
  freeMarkerOf(task: TaskCard) {
    const link = this.markerOf(task)
    return link?.channel === this.run.board.channel && !this.memory.byBoardId.has(link.boardTaskId) ? link : undefined
  }

  clientIdOf(varloTaskId: string): string {
    const { board, options } = this.run
    return createKey('varlotask', board.base, board.channel, options.projectId ?? '', varloTaskId)
  }

  readTasks(includeClosed = true): Promise<TaskCard[]> {
    return this.run.room.tasks({ projectId: this.run.options.projectId, includeClosed })
  }

  async update(taskId: string, change: Args): Promise<void> {
    await this.run.room.call('tasks.update', { taskId, ...change })
  }

  /** Answers the task as it was read. */
  async writeStatus(varloTaskId: string, link: BoardTaskLink, stateLine: string): Promise<TaskCard> {
    const task = await this.run.room.task(varloTaskId)
    const description = upsertBoardStatusFooter(task.description, link, stateLine)
    if (description !== task.description) await this.update(varloTaskId, { description })
    return task
  }

  /** A step that the room refuses for good is reported and given up, and answers nothing. Other failures are thrown. */
  async unlessRefused<T>(step: () => Promise<T>): Promise<T | undefined> {
    try {
      return await step()
    } catch (error) {
      if (!isPermanentZozuError(error) || (await isForWantOfScope(this.run, error))) throw error
      this.run.report(error)
      return undefined
    }
  }

  emit(
    direction: Direction,
    action: TaskSyncEvent['action'],
    { boardTaskId, varloTaskId, title }: Pick<Mapping, 'boardTaskId' | 'varloTaskId' | 'title'>,
    details: Pick<TaskSyncEvent, 'state' | 'needs'> = {},
  ): void {
    this.run.save()
    const at = new Date().toISOString()
    this.run.options.onTaskSync?.({ direction, action, boardTaskId, varloTaskId, title, ...details, at })
  }
}
