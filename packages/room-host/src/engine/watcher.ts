import { type Call, type Identity, NOBODY } from '../functions/call'
import type { Engine } from './engine'
import type { QueryRun, SharedRun } from './liveQueries'

export type WatchedQuery = Pick<Call, 'name' | 'args'> & { journal: string | null }
export type QueryUpdate = Pick<QueryRun, 'result' | 'journal'> & { queryId: number; name: string }

export interface Delivery {
  updates: QueryUpdate[]
  /** The client waits for this, even when no result in it has changed. */
  isAwaited: boolean
  /** What was committed until then is in these results, and in all that still hold. */
  timestamp: bigint
}

// One client could fill the memory of the room otherwise.
const MAX_HELD_LENGTH = 128 * 1024 * 1024

interface Subscription extends WatchedQuery {
  queryId: number
  run?: SharedRun
  onStale(): void
}

/** One way from stale results to fresh ones. With many costly queries it takes several turns of the engine's loop. */
interface Round extends Omit<Delivery, 'updates'> {
  left: Set<Subscription>
  updates: Map<number, QueryUpdate>
}

/** One client's live queries. All of them are brought up to date together, so that they show one moment. */
export class Watcher {
  private readonly subscriptions = new Map<number, Subscription>()
  private stale = new Set<Subscription>()
  private round: Round | undefined
  private heldLength = 0
  private identity: Identity = NOBODY
  private isAwaited = false
  private isPaused = false
  private isClosed = false

  constructor(
    private readonly engine: Engine,
    private readonly deliver: (delivery: Delivery) => void,
    /** Told when the results of all its queries together are too large. */
    private readonly refuse: () => void = () => {},
  ) {}

  add(queryId: number, query: WatchedQuery): void {
    this.remove(queryId)
    const subscription: Subscription = { ...query, queryId, onStale: () => this.markStale(subscription) }
    this.subscriptions.set(queryId, subscription)
    this.dueNow.add(subscription)
  }

  remove(queryId: number): void {
    const subscription = this.subscriptions.get(queryId)
    if (!subscription) return
    this.subscriptions.delete(queryId)
    this.stale.delete(subscription)
    this.round?.left.delete(subscription)
    this.round?.updates.delete(queryId)
    this.heldLength -= lengthOf(subscription.run)
    this.release(subscription)
  }

  setIdentity(identity: Identity): void {
    if (identity === this.identity) return
    this.identity = identity
    for (const subscription of this.subscriptions.values()) {
      if (subscription.run?.hasReadIdentity) this.dueNow.add(subscription)
    }
  }

  /** The client did something and waits for the outcome: it goes before those that only watch. */
  awaitUpdate(): void {
    this.isAwaited = true
    this.askForTurn()
  }

  /** A client that reads slowly gets the newest results when it is ready, not every one in between. */
  setPaused(isPaused: boolean): void {
    this.isPaused = isPaused
    if (this.hasMore) this.askForTurn()
  }

  close(): void {
    this.isClosed = true
    for (const queryId of this.subscriptions.keys()) this.remove(queryId)
  }

  /** The engine's loop calls this between two commits. It stops at the end of its slice, and asks for another. */
  async refresh(sliceEnd: number): Promise<void> {
    if (this.isPaused || this.isClosed) return
    this.round ??= this.beginRound()
    const { left, updates, isAwaited, timestamp } = this.round
    for (const subscription of left) {
      left.delete(subscription)
      await this.renew(subscription, updates)
      if (left.size > 0 && performance.now() > sliceEnd) return this.askForTurn()
    }
    this.round = undefined
    if (!this.isClosed) this.deliver({ updates: [...updates.values()], isAwaited, timestamp })
    if (this.hasMore) this.askForTurn()
  }

  private get hasMore(): boolean {
    return this.isAwaited || this.stale.size > 0 || this.round !== undefined
  }

  /** What the client itself changed belongs to the round under way: its next results must answer that. */
  private get dueNow(): Set<Subscription> {
    return this.round?.left ?? this.stale
  }

  // What is written later waits for the next round, or a busy room would keep this one from ever ending.
  private beginRound(): Round {
    const { stale: left, isAwaited } = this
    this.stale = new Set()
    this.isAwaited = false
    return { left, isAwaited, timestamp: this.engine.timestamp, updates: new Map() }
  }

  private async renew(subscription: Subscription, updates: Round['updates']): Promise<void> {
    const { queryId, name, args, journal, onStale, run: before } = subscription
    this.release(subscription)
    const run = await this.engine.liveQueries.hold({ name, args, identity: this.identity }, journal, onStale)
    subscription.run = run
    subscription.journal = run.journal
    if (this.subscriptions.get(queryId) !== subscription) return this.release(subscription)
    this.heldLength += lengthOf(run) - lengthOf(before)
    if (this.heldLength > MAX_HELD_LENGTH) this.refuse()
    if (!before || !isSameOutcome(before, run)) updates.set(queryId, { queryId, name, ...run })
  }

  private markStale(subscription: Subscription): void {
    if (!this.round?.left.has(subscription)) this.stale.add(subscription)
    this.askForTurn()
  }

  private askForTurn(): void {
    const isAwaited = this.isAwaited || this.round?.isAwaited === true
    if (!this.isPaused && !this.isClosed) this.engine.queueRefresh(this, isAwaited)
  }

  private release({ run, onStale }: Subscription): void {
    if (run) this.engine.liveQueries.release(run, onStale)
  }
}

function lengthOf(run: QueryRun | undefined): number {
  return typeof run?.result === 'string' ? run.result.length : 0
}

function isSameOutcome({ result: before, journal }: QueryRun, { result: after, journal: nextJournal }: QueryRun) {
  if (journal !== nextJournal) return false
  if (typeof before === 'string' || typeof after === 'string') return before === after
  return before.message === after.message && JSON.stringify(before.data) === JSON.stringify(after.data)
}
