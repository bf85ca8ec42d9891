import { setMaxListeners } from 'node:events'
import { Queue } from '@varlo/protocol/queue'
import { withoutTrailingSlashes } from '../client/addresses'
import type { Fetch } from '../client/requests'
import type { Upload, ZozuClient } from '../client/zozuClient'
import { Backoff } from './backoff'
import { Barrier } from './barrier'
import { MIB } from './files/attachmentRules'
import type { Carried } from './files/carrying'
import type { UnsentPost } from './messages/outbox'
import { Board } from './sides/board'
import type { BoardEvent } from './sides/boardRecords'
import { Room, type Watch } from './sides/room'
import type { Scope } from './state/format'
import type { Memory, MessageRecord } from './state/memory'
import type { StateWriter } from './state/stateWriter'
import type { SyncEvent, TaskSyncEvent } from './syncEvents'
import { Troubles } from './troubles'

const DEFAULT_ANSWER_WAIT_MS = 30_000
const DEFAULT_MAX_ATTACHMENT_BYTES = 20 * MIB
const FIRST_RETRY_MS = 120
export const MAX_PREPARED_UPLOADS = 200

const NO_FILE: StateWriter = { schedule() {}, async flush() {} }

export interface BridgeOptions {
  boardUrl: string
  boardChannel: string
  boardToken?: string
  varloChannelId: string
  mentionMemberId?: string
  syncTasks?: boolean
  projectId?: string
  stateFile?: string
  maxAttachmentBytes?: number
  teamId?: string
  /** How long the board may hold one request for events. */
  waitSec?: number
  /** How long a request may go without an answer. One for events gets its wait, and a third of this. */
  answerWaitMs?: number
  boardFetch?: Fetch
  watch?: Watch
  signal?: AbortSignal
  onReady?(ready: { boardCursor: string }): void
  onSync?(event: SyncEvent): void
  onTaskSync?(event: TaskSyncEvent): void
  /** For every failure that the run survives. */
  onError?(error: unknown): void
  /** For what whoever runs the bridge should know, though nothing has failed. */
  onNote?(text: string): void
}

/** What the mirroring of messages asks of the watches, which in turn feed it. */
export interface Following {
  watchRepliesFor(rootVarloId: string): void
  /** Has the message read again soon, since the room may have moved on without another update. */
  lookAgain(record: MessageRecord): void
}

/** What the board's events ask of the task bridge. */
export interface TaskLane {
  handleBoardEvent(event: BoardEvent): Promise<boolean>
  reconcilePendingCreates(): Promise<void>
}

export function scopeOf({ boardUrl, boardChannel, varloChannelId, syncTasks, projectId }: BridgeOptions): Scope {
  return { boardBase: withoutTrailingSlashes(boardUrl), boardChannel, varloChannelId, syncTasks, projectId }
}

/** All that the parts of one running bridge share. */
export class Run {
  readonly #life = new AbortController()
  /** Raised by the caller's stop, by the loss of the channel and by the run's own end. */
  readonly signal: AbortSignal = this.#life.signal
  readonly board: Board
  readonly room: Room
  readonly maxAttachmentBytes: number
  following?: Following
  stateWriter = NO_FILE
  taskBridge?: TaskLane
  syncedCount = 0
  meEndpointMissing = false

  readonly inFlightBoardToZozu = new Barrier()
  readonly inFlightZozuToBoard = new Barrier()
  /** Everything that the room's changes cause, one at a time. */
  readonly zozuChain = new Queue()
  /** Both directions change the bridge's own reactions in the room, and take turns here. */
  readonly ownReactions = new Queue()

  /** Files that got across for a post that is still to be made, so that its retry doesn't carry them again. */
  readonly preparedBoardUploads = new Map<string, { attachments: Upload[]; boardText: string; zozuBody: string }>()
  readonly preparedZozuUploads = new Map<string, Carried<string> & { attachmentsKey: string }>()
  readonly reconciledUnmatchedPendingBoardIds = new Set<string>()
  /** Messages that take no more replies or changes, though the news of their deletion may be still to come. */
  readonly goneBoardIds = new Set<string>()
  readonly goneVarloIds = new Set<string>()

  readonly replyUnwatches = new Map<string, () => void>()
  readonly scrolledRootUnwatches = new Map<string, () => void>()
  readonly failedZozuIds = new Set<string>()
  readonly unsentPosts = new Map<string, UnsentPost>()
  readonly troubles = new Troubles(
    (error) => this.report(error),
    (text) => this.note(text),
  )
  /** Why the run had to end by itself. */
  lostAccess?: Error
  readonly zozuRetry = new Backoff(FIRST_RETRY_MS, this.signal)
  maxObservedTopLevel?: { postedAt: number; messageId: string }

  constructor(
    client: ZozuClient,
    readonly options: BridgeOptions,
    readonly memory: Memory,
  ) {
    const { boardChannel, boardToken, boardFetch = fetch, watch = client.watch.bind(client), teamId } = options
    const { answerWaitMs = DEFAULT_ANSWER_WAIT_MS } = options
    // Every request listens to the signal, and a restart makes thousands.
    setMaxListeners(0, this.signal)
    this.board = new Board(scopeOf(options).boardBase, boardChannel, boardToken, boardFetch, this.signal, answerWaitMs)
    this.room = new Room(client, watch, teamId, this.signal, answerWaitMs)
    this.maxAttachmentBytes = Math.max(0, Math.floor(options.maxAttachmentBytes ?? DEFAULT_MAX_ATTACHMENT_BYTES))
    options.signal?.addEventListener('abort', () => this.stop(), { signal: this.signal })
    if (options.signal?.aborted) this.stop()
  }

  get isStopped(): boolean {
    return this.signal.aborted
  }

  stop(): void {
    this.#life.abort()
  }

  /** What fails while the run is stopping was only cut short. */
  report(error: unknown): void {
    if (!this.isStopped) this.options.onError?.(error)
  }

  note(text: string): void {
    if (!this.isStopped) this.options.onNote?.(text)
  }

  save(): void {
    this.stateWriter.schedule()
  }

  emitSync(event: Omit<SyncEvent, 'at'>): void {
    this.syncedCount++
    this.save()
    this.options.onSync?.({ ...event, at: new Date().toISOString() })
  }

  /** Queues work on the room's chain, for whoever doesn't wait for it. */
  enqueue(work: () => Promise<void>): void {
    this.zozuChain.run(async () => (this.isStopped ? undefined : work())).catch((error) => this.report(error))
  }
}
