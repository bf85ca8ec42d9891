import { randomBytes } from 'node:crypto'
import type { TaskCard } from '../sides/room'
import type { TaskSyncState } from '../state/format'
import { canonicalNeedsKey, removeNeedFromKey } from './needs'

const MAX_MARKS = 512

/** A board task and its room twin, with what was last synced between them. Needs go by the board's ids. */
export type Mapping = TaskSyncState['mappings'][number]

/** Which tasks belong together, and which of the board's reports are echoes. */
export class TaskMemory {
  readonly byBoardId = new Map<string, Mapping>()
  readonly byVarloId = new Map<string, Mapping>()
  readonly seenBoardTaskIds = new Set<string>()
  /** No board task is made for these. */
  readonly seenVarloTaskIds: Set<string>
  /** In the room before the first start, and left there unless a mirrored task needs them. */
  readonly historicalVarloTaskIds: Set<string>
  readonly permanentlyFailedVarloTaskIds: Set<string>
  readonly completedBoardTaskIds: Set<string>
  readonly pendingSelfTaskEdits: Map<string, number>
  readonly ambiguousSelfTaskEdits: Set<string>
  readonly selfClaimEpochs = new Map<string, Set<number>>()
  readonly claimKey: string

  constructor(
    saved: TaskSyncState | undefined,
    /** The messages' own set: a task's post must not be mirrored as chat too. */
    private readonly seenBoardIds: Set<string>,
  ) {
    this.seenVarloTaskIds = new Set(saved?.seenVarloTaskIds)
    this.historicalVarloTaskIds = new Set(saved?.historicalVarloTaskIds)
    this.permanentlyFailedVarloTaskIds = new Set(saved?.permanentlyFailedVarloTaskIds)
    this.completedBoardTaskIds = new Set(saved?.completedBoardTaskIds)
    this.pendingSelfTaskEdits = new Map(saved?.pendingSelfTaskEdits?.map(([key, count]) => [key, count]))
    // Nobody knows whether the last run lived to hear the answers.
    this.ambiguousSelfTaskEdits = new Set(this.pendingSelfTaskEdits.keys())
    this.claimKey = saved?.claimKey ?? randomBytes(32).toString('base64url')
    for (const boardTaskId of saved?.seenBoardTaskIds ?? []) this.see(boardTaskId)
    for (const mapping of saved?.mappings ?? []) this.map(mapping)
  }

  map(fields: Pick<Mapping, 'boardTaskId' | 'varloTaskId' | 'title'> & Partial<Mapping>, boardState?: string): Mapping {
    const { boardTaskId, varloTaskId, title, column = 'not_started', closed = false, needsKey = '' } = fields
    const { textKey, inboundText, needsReconcile } = fields
    const mapping = { boardTaskId, varloTaskId, title, column, closed, needsKey, textKey, inboundText, needsReconcile }
    this.byBoardId.set(boardTaskId, mapping)
    this.byVarloId.set(varloTaskId, mapping)
    this.see(boardTaskId)
    this.seenVarloTaskIds.add(varloTaskId)
    this.historicalVarloTaskIds.delete(varloTaskId)
    if (boardState === 'completed') this.completedBoardTaskIds.add(boardTaskId)
    return mapping
  }

  /** A completed task is nobody's prerequisite any more, so losing it is no change to send. */
  noteCompleted(boardTaskId: string): void {
    this.completedBoardTaskIds.add(boardTaskId)
    for (const mapping of this.byBoardId.values()) mapping.needsKey = removeNeedFromKey(mapping.needsKey, boardTaskId)
  }

  /** The board's ids of what a room task still waits for on both sides. */
  mapVarloNeedsToBoard({ needs = [] }: TaskCard): string[] {
    const twins = needs.flatMap(({ taskId, closed }) => (closed ? [] : (this.byVarloId.get(taskId)?.boardTaskId ?? [])))
    return this.unfinished([...new Set(twins)])
  }

  needsKeyOf(task: TaskCard): string {
    return canonicalNeedsKey(this.mapVarloNeedsToBoard(task))
  }

  unfinished(boardTaskIds: string[]): string[] {
    return boardTaskIds.filter((id) => !this.completedBoardTaskIds.has(id))
  }

  /** The room's ids of what a room task waits for although the board has finished it. */
  findCompletedBoardNeedsInZozu({ needs = [] }: TaskCard): string[] {
    const isCompleted = (taskId: string) =>
      this.completedBoardTaskIds.has(this.byVarloId.get(taskId)?.boardTaskId ?? '')
    return needs.filter(({ taskId, closed }) => !closed && isCompleted(taskId)).map(({ taskId }) => taskId)
  }

  addPendingSelfTaskEdit(key: string): void {
    this.pendingSelfTaskEdits.set(key, (this.pendingSelfTaskEdits.get(key) ?? 0) + 1)
    this.ambiguousSelfTaskEdits.delete(dropOldest(this.pendingSelfTaskEdits))
  }

  consumePendingSelfTaskEdit(key: string): boolean {
    const count = this.pendingSelfTaskEdits.get(key) ?? 0
    if (count > 1) this.pendingSelfTaskEdits.set(key, count - 1)
    else this.pendingSelfTaskEdits.delete(key)
    return count > 0
  }

  awaitsSelfTaskEdit(boardTaskId: string): boolean {
    return [...this.pendingSelfTaskEdits.keys()].some((key) => key.startsWith(`${boardTaskId}|`))
  }

  recordSelfClaimEpoch(boardTaskId: string, epoch: number): void {
    this.selfClaimEpochs.set(boardTaskId, (this.selfClaimEpochs.get(boardTaskId) ?? new Set<number>()).add(epoch))
    dropOldest(this.selfClaimEpochs)
  }

  consumeSelfClaimEpoch(boardTaskId: string, epoch: number | undefined, { remove }: { remove: boolean }): boolean {
    const epochs = this.selfClaimEpochs.get(boardTaskId)
    if (epoch === undefined || !epochs?.has(epoch)) return false
    if (remove) epochs.delete(epoch)
    if (epochs.size === 0) this.selfClaimEpochs.delete(boardTaskId)
    return true
  }

  export(projectId: string | undefined): TaskSyncState {
    return {
      projectId,
      claimKey: this.claimKey,
      pendingSelfTaskEdits: this.pendingSelfTaskEdits.size > 0 ? [...this.pendingSelfTaskEdits] : undefined,
      historicalVarloTaskIds: [...this.historicalVarloTaskIds],
      permanentlyFailedVarloTaskIds: [...this.permanentlyFailedVarloTaskIds],
      completedBoardTaskIds: [...this.completedBoardTaskIds],
      seenBoardTaskIds: [...this.seenBoardTaskIds],
      seenVarloTaskIds: [...this.seenVarloTaskIds],
      mappings: Array.from(this.byVarloId.values(), (mapping) => ({ ...mapping })),
    }
  }

  /** It gets no twin in the room, unless it is mapped. */
  see(boardTaskId: string): void {
    this.seenBoardTaskIds.add(boardTaskId)
    this.seenBoardIds.add(boardTaskId)
  }
}

/** Answers the key that had to go, if any. */
function dropOldest(marks: Map<string, unknown>): string {
  const [oldest = ''] = marks.size > MAX_MARKS ? marks.keys() : []
  marks.delete(oldest)
  return oldest
}
