import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Clock } from '../clock'
import { asFunctionError, type Call } from '../functions/call'
import type { Sqlite } from '../store/sqlite'
import type { Store, WrittenKey } from '../store/store'
import { Transaction } from '../transaction/transaction'
import { isFleeting } from './fleeting'
import { LiveQueries, type QueryRun } from './liveQueries'
import { promisesAtRest, type Runner } from './runner'
import type { Watcher } from './watcher'

const WRITE_SLICE_MS = 8
const READ_SLICE_MS = 10
const NEWS_SLICE_MS = 2

type Work<T> = (transaction: Transaction) => T | Promise<T>

/** `run` answers what settles the caller's promise: for a write that must wait until the commit. */
type Task = { run: Work<() => void>; fail(error: unknown): void; isFleeting: boolean }

/**
 * The one loop that runs everything in turn. So each function sees the database as if it were alone, many mutations
 * share one fsync, and under load a live query runs once for many changes.
 */
export class Engine {
  readonly liveQueries = new LiveQueries((call, journal) => this.runLive(call, journal))
  /** Nanoseconds, rising with every commit. */
  timestamp: bigint
  onCommit: (written: WrittenKey[]) => void = () => {}
  private readonly writes: Task[] = []
  private readonly reads: Task[] = []
  private readonly waitingWatchers = new Set<Watcher>()
  private readonly staleWatchers = new Set<Watcher>()
  private loop: Promise<void> | undefined
  private isClosed = false

  constructor(
    readonly store: Store,
    readonly runner: Runner,
    private readonly clock: Clock,
  ) {
    this.timestamp = BigInt(clock.now()) * 1_000_000n
  }

  query(call: Call): Promise<string> {
    return this.read((transaction) => this.runner.run(transaction, 'query', call))
  }

  mutation(call: Call): Promise<string> {
    return this.write((transaction) => this.runner.run(transaction, 'mutation', call), isFleeting(call))
  }

  read<T>(work: Work<T>): Promise<T> {
    return this.enqueue(this.reads, work)
  }

  /** Resolves once the writes are on the disk, or on their way there. If `work` throws, none of them is kept. */
  write<T>(work: Work<T>, isFleeting = false): Promise<T> {
    return this.enqueue(this.writes, work, isFleeting)
  }

  /** For what SQLite refuses inside a transaction: none of them outlasts a turn of the event loop. */
  betweenTransactions<T>(work: (sqlite: Sqlite) => T): Promise<T> {
    const { sqlite } = this.store
    return new Promise((resolve, reject) => {
      setImmediate(() => {
        try {
          resolve(work(sqlite))
        } catch (error) {
          sqlite.rollBack()
          reject(error)
        }
      })
    })
  }

  queueRefresh(watcher: Watcher, isWaiting: boolean): void {
    if (isWaiting) this.waitingWatchers.add(watcher)
    else this.staleWatchers.add(watcher)
    this.loop ??= this.runLoop()
  }

  /** Resolves when nothing is left to do. */
  async idle(): Promise<void> {
    while (this.loop) await this.loop
  }

  async close(): Promise<void> {
    this.isClosed = true
    await this.idle()
  }

  private enqueue<T>(queue: Task[], work: Work<T>, isFleeting = false): Promise<T> {
    return new Promise((resolve, fail) => {
      if (this.isClosed) return fail(new Error('The room is closed.'))
      const run = async (transaction: Transaction) => resolve.bind(undefined, await work(transaction))
      queue.push({ run, fail, isFleeting })
      this.loop ??= this.runLoop()
    })
  }

  private async runLoop(): Promise<void> {
    try {
      do {
        await nextTurn()
        if (this.writes.length > 0) await this.commitWrites()
        // A bridge acts on what was written, and someone waits to see that. So it goes before what others only now ask,
        // but not for long: in a busy room those who ask would wait for all who watch.
        await this.refresh(this.staleWatchers, NEWS_SLICE_MS)
        await this.answerReads()
        await this.refresh(this.waitingWatchers, READ_SLICE_MS)
        await this.refresh(this.staleWatchers, READ_SLICE_MS)
      } while (this.writes.length + this.reads.length + this.waitingWatchers.size + this.staleWatchers.size > 0)
    } finally {
      this.loop = undefined
    }
  }

  private async commitWrites(): Promise<void> {
    const { sqlite } = this.store
    const batch: { task: Task; transaction: Transaction; settle?: () => void; isKept?: true }[] = []
    try {
      // SQLite must know before the transaction begins, so what is queued from now on waits for the next one.
      sqlite.waitForDisk(this.writes.some((task) => !task.isFleeting))
      for (const task of takeFor(WRITE_SLICE_MS, this.writes, this.writes.length)) {
        const entry: (typeof batch)[number] = { task, transaction: this.newTransaction() }
        if (batch.push(entry) === 1) sqlite.exec('BEGIN')
        try {
          entry.settle = await entry.transaction.atomically(() => task.run(entry.transaction))
          entry.isKept = true
        } catch (error) {
          entry.settle = () => task.fail(error)
        }
      }
      sqlite.exec('COMMIT')
    } catch (fault) {
      for (const { task } of batch) task.fail(fault)
      return sqlite.rollBack()
    }
    this.publish(batch.filter((entry) => entry.isKept).map((entry) => entry.transaction))
    for (const { settle } of batch) settle?.()
    // A client must hear of its mutation before it sees the outcome.
    await promisesAtRest()
  }

  private publish(committed: Transaction[]): void {
    const now = BigInt(this.clock.now()) * 1_000_000n
    this.timestamp = now > this.timestamp ? now : this.timestamp + 1n
    for (const { written, afterCommit } of committed) {
      this.liveQueries.invalidate(written)
      this.onCommit(written)
      for (const work of afterCommit) work()
    }
  }

  private async answerReads(): Promise<void> {
    for (const task of takeFor(READ_SLICE_MS, this.reads)) {
      try {
        const settle = await task.run(this.newTransaction())
        settle()
      } catch (error) {
        task.fail(error)
      }
      this.store.sqlite.rollBack()
    }
  }

  private async refresh(watchers: Set<Watcher>, sliceMs: number): Promise<void> {
    const end = performance.now() + sliceMs
    for (const watcher of watchers) {
      this.waitingWatchers.delete(watcher)
      this.staleWatchers.delete(watcher)
      await watcher.refresh(end)
      if (performance.now() > end) return
    }
  }

  private async runLive(call: Call, journal: string | null): Promise<QueryRun> {
    const transaction = this.newTransaction()
    transaction.journal = journal
    const result = await this.runner.run(transaction, 'query', call).catch(asFunctionError)
    this.store.sqlite.rollBack()
    const { reads, hasReadIdentity } = transaction
    return { result, journal: transaction.journal, reads, hasReadIdentity }
  }

  private newTransaction(): Transaction {
    return new Transaction(this.store, this.clock.now())
  }
}

function* takeFor(sliceMs: number, queue: Task[], atMost = Infinity): Generator<Task> {
  const end = performance.now() + sliceMs
  for (let count = 0; count < atMost && (count === 0 || performance.now() < end); count++) {
    const task = queue.shift()
    if (!task) return
    yield task
  }
}
