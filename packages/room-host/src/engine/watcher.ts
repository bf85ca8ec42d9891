import { type Call, type Identity, NOBODY } from '../functions/call'
import type { Engine } from './engine'
import type { QueryRun, SharedRun } from './liveQueries'

export type WatchedQuery = Pick<Call, 'name' | 'args'> & { journal: string | null }
export type QueryUpdate = Pick<QueryRun, 'result' | 'journal'> & { queryId: number; name: string }

/** `isAwaited`: the client waits for this update, even when no result in it has changed. */
export type Deliver = (updates: QueryUpdate[], isAwaited: boolean) => void

interface Subscription extends WatchedQuery {
  queryId: number
  run?: SharedRun
  onStale(): void
}

/** One client's live queries. All of them are brought up to date together, so that they show one moment. */
export class Watcher {
  private readonly subscriptions = new Map<number, Subscription>()
  private readonly stale = new Set<Subscription>()
  private identity: Identity = NOBODY
  private isAwaited = false
  private isPaused = false
  private isClosed = false

  constructor(
    private readonly engine: Engine,
    private readonly deliver: Deliver,
  ) {}

  add(queryId: number, query: WatchedQuery): void {
    this.remove(queryId)
    const subscription: Subscription = { ...query, queryId, onStale: () => this.markStale(subscription) }
    this.subscriptions.set(queryId, subscription)
    this.stale.add(subscription)
  }

  remove(queryId: number): void {
    const subscription = this.subscriptions.get(queryId)
    if (!subscription) return
    this.subscriptions.delete(queryId)
    this.stale.delete(subscription)
    this.release(subscription)
  }

  setIdentity(identity: Identity): void {
    if (identity === this.identity) return
    this.identity = identity
    for (const subscription of this.subscriptions.values()) {
      if (subscription.run?.hasReadIdentity) this.stale.add(subscription)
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
    if (this.isAwaited || this.stale.size > 0) this.askForTurn()
  }

  close(): void {
    this.isClosed = true
    for (const queryId of this.subscriptions.keys()) this.remove(queryId)
  }

  /** The engine's loop calls this between two commits. */
  async refresh(): Promise<void> {
    if (this.isPaused) return
    const updates: QueryUpdate[] = []
    for (const subscription of this.stale) {
      this.stale.delete(subscription)
      const { queryId, name, args, journal, onStale, run: before } = subscription
      this.release(subscription)
      const run = await this.engine.liveQueries.hold({ name, args, identity: this.identity }, journal, onStale)
      subscription.run = run
      subscription.journal = run.journal
      if (this.subscriptions.get(queryId) !== subscription) this.release(subscription)
      else if (!before || !isSameOutcome(before, run)) updates.push({ queryId, name, ...run })
    }
    const { isAwaited } = this
    this.isAwaited = false
    if (!this.isClosed) this.deliver(updates, isAwaited)
  }

  private markStale(subscription: Subscription): void {
    this.stale.add(subscription)
    this.askForTurn()
  }

  private askForTurn(): void {
    if (!this.isPaused && !this.isClosed) this.engine.queueRefresh(this, this.isAwaited)
  }

  private release({ run, onStale }: Subscription): void {
    if (run) this.engine.liveQueries.release(run, onStale)
  }
}

function isSameOutcome({ result: before, journal }: QueryRun, { result: after, journal: nextJournal }: QueryRun) {
  if (journal !== nextJournal) return false
  if (typeof before === 'string' || typeof after === 'string') return before === after
  return before.message === after.message && JSON.stringify(before.data) === JSON.stringify(after.data)
}
