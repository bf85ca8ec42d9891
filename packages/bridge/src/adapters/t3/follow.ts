/*
 * Turns a thread's snapshot and events into items for the room. A snapshot rebuilds the raw
 * records, the shown items and the context, and goes out at once as a reset. An event updates a
 * record or the context, converts the items it touches again, and leaves the differences for one
 * timer to send together. The raw records are kept because a later change to a run, request or
 * checkpoint can alter or hide an item that was shown before.
 */
import { byOrder, type ThreadItem } from '@varlo/protocol'
import type { ThreadUpdate } from '../threadTypes'
import {
  readCheckpoint,
  readItem,
  readRequest,
  readRun,
  readThreadValue,
  type T3Item,
  type T3Projection,
} from './records'
import type { T3Rpc, T3Subscription } from './t3rpc'
import { newThreadContext, ownItems, shownItems } from './t3thread'

/**
 * Counts raw records, hidden ones included, so fewer shown items may be held.
 */
const HELD_MAX = 3_000
const FIRST_ITEMS = 150

/** One thread that the room has open: keeps what the room was sent, and sends what changes. */
export class Follow {
  context = newThreadContext()
  /** T3 Code has items before those held here. */
  older = false
  snapshotSequence = 0
  private raw = new Map<string, T3Item>()
  private held = new Map<string, ThreadItem>()
  /**
   * An id is never in both pending and removed, since queue and drop each take it out of the
   * other.
   */
  private readonly pending = new Map<string, ThreadItem>()
  private readonly removed = new Set<string>()
  private timer: NodeJS.Timeout | undefined
  private subscription: T3Subscription | undefined

  constructor(
    private readonly threadId: string,
    private readonly send: (update: ThreadUpdate) => void,
    private readonly flushMs: number,
  ) {}

  /** Every subscription begins with a snapshot. A lost one is made anew by the next connection. */
  subscribe(rpc: T3Rpc | undefined): void {
    // Changes not yet sent can go, because the new subscription's snapshot replaces them.
    this.stop()
    const payload = { threadId: this.threadId, acceptBoundedSnapshot: true }
    this.subscription = rpc?.subscribe('orchestration.subscribeThread', payload, (value) => this.onValue(value))
    // Nobody awaits done, so without this handler a lost subscription would be an unhandled
    // rejection.
    this.subscription?.done.catch(() => {})
  }

  stop(): void {
    this.subscription?.cancel()
    this.dropChanges()
  }

  /** Oldest first; nothing when that item isn't held. */
  heldBefore(itemId: string): ThreadItem[] {
    const named = this.held.get(itemId)
    return named ? [...this.held.values()].filter((item) => byOrder(item, named) < 0).sort(byOrder) : []
  }

  /** Older items that the room was sent must leave it too when their turn is rolled back. */
  remember(raw: T3Item[], items: ThreadItem[]): void {
    // An id that is already here keeps its present version, which events may have made newer than
    // the fetched one.
    for (const item of raw) if (!this.raw.has(item.id)) this.raw.set(item.id, item)
    for (const item of items) if (!this.held.has(item.itemId)) this.held.set(item.itemId, item)
    this.trim()
  }

  private onValue(value: unknown): void {
    const { kind, projection, snapshotSequence = 0, hasMoreHistory = false, event } = readThreadValue(value)
    if (kind === 'event') this.onEvent(event.type, event.payload)
    if (kind !== 'snapshot' || !projection) return
    this.snapshotSequence = snapshotSequence
    this.older = hasMoreHistory
    this.reset(projection)
  }

  private reset(projection: T3Projection): void {
    this.dropChanges()
    this.context = newThreadContext(projection)
    const items = shownItems(ownItems(projection), this.context)
    // The later entry wins in a Map, so where an id is in both lists the version from ownItems
    // stays.
    this.raw = new Map([...projection.turnItems, ...ownItems(projection)].map((item) => [item.id, item]))
    this.held = new Map(items.map((item) => [item.itemId, item]))
    // With 400 shown items the last 150 go out and older is true; the other 250 stay in held,
    // where heldBefore finds them.
    this.send({ items: items.slice(-FIRST_ITEMS), reset: true, older: this.older || items.length > FIRST_ITEMS })
    this.trim()
  }

  private onEvent(type: string | undefined, payload: unknown): void {
    const item = type === 'turn-item.updated' && readItem(payload)
    if (item) {
      this.raw.set(item.id, item)
      this.convert(item)
      this.trim()
    }
    const run = type === 'run.updated' ? readRun(payload) : undefined
    if (run?.status) {
      // Set before any conversion, because shownItems reads the context. Other statuses are only
      // recorded, for conversions still to come.
      this.context.runs.set(run.id, run.status)
      if (run.status !== 'rolled_back' && run.status !== 'cancelled') return
      this.convertThose('runId', run.id)
      // With a turn gone, items that the room never got may be among the newest.
      for (const newest of [...this.held.values()].sort(byOrder).slice(-FIRST_ITEMS)) this.queue(newest)
    }
    const request = type === 'runtime-request.updated' && readRequest(payload)
    if (request) {
      this.context.requests.set(request.id, request)
      this.convertThose('requestId', request.id)
    }
    const checkpoint = type === 'checkpoint.captured' && readCheckpoint(payload)
    if (checkpoint && checkpoint.appRunOrdinal !== undefined) {
      this.context.checkpoints.set(checkpoint.id, checkpoint.appRunOrdinal)
      this.convertThose('checkpointId', checkpoint.id)
    }
  }

  private convertThose(field: 'runId' | 'requestId' | 'checkpointId', id: string): void {
    for (const item of this.raw.values()) if (item[field] === id) this.convert(item)
  }

  /**
   * No shown item means that the context now hides this one, so it is dropped. One that serialises
   * just like the held version isn't queued, so a repeated event sends nothing.
   */
  private convert(raw: T3Item): void {
    const [item] = shownItems([raw], this.context)
    if (!item) this.drop(raw.id)
    else if (JSON.stringify(item) !== JSON.stringify(this.held.get(raw.id))) this.queue(item)
  }

  private queue(item: ThreadItem): void {
    this.held.set(item.itemId, item)
    this.pending.set(item.itemId, item)
    this.removed.delete(item.itemId)
    this.flushSoon()
  }

  private drop(itemId: string): void {
    // An item that isn't held has nothing to withdraw, so no removal is announced.
    if (!this.held.delete(itemId)) return
    this.pending.delete(itemId)
    this.removed.add(itemId)
    this.flushSoon()
  }

  private flushSoon(): void {
    // A running timer is kept, so later changes join its batch and can't keep putting it off.
    this.timer ??= setTimeout(() => {
      const items = [...this.pending.values()].sort(byOrder)
      const removed = this.removed.size > 0 ? [...this.removed] : undefined
      // Both lists are copied first, since this empties them. It also clears the timer before
      // send, so that a change queued during send starts a new one.
      this.dropChanges()
      this.send({ items, removed })
    }, this.flushMs).unref()
  }

  private dropChanges(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    this.pending.clear()
    this.removed.clear()
  }

  /** The room keeps what it was sent. */
  private trim(): void {
    if (this.raw.size <= HELD_MAX) return
    const oldestFirst = [...this.raw.values()].sort((a, b) => (a.ordinal ?? 0) - (b.ordinal ?? 0))
    // With 3,010 records this takes the 10 of lowest ordinal; a record without an ordinal counts
    // as 0 and goes among the first.
    for (const { id } of oldestFirst.slice(0, -HELD_MAX)) {
      this.raw.delete(id)
      this.held.delete(id)
    }
    // Makes readHistory ask T3 Code once the held items run short.
    this.older = true
  }
}
