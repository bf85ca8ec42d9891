/*
 * Keeps the room's wish to see a thread apart from the live following of it. A wanted thread gets
 * a Follow only while the scope allows it; pausing ends the Follow but keeps the wish, so that
 * resuming can start again with the same send function. After a new connection, every Follow
 * present subscribes again.
 */
import type { ThreadUpdate } from '../threadTypes'
import type { T3Connection } from './connection'
import { Follow } from './follow'
import type { ThreadScope } from './scope'

type Send = (update: ThreadUpdate) => void

/** The threads that the room has open. One that isn't shared is followed from the moment that it is. */
export class Follows {
  private readonly wanted = new Map<string, Send>()
  private readonly followed = new Map<string, Follow>()

  constructor(
    private readonly connection: T3Connection,
    private readonly scope: ThreadScope,
    private readonly flushMs: number,
  ) {}

  get(threadId: string): Follow | undefined {
    return this.followed.get(threadId)
  }

  watch(ref: string, send: Send): void {
    const threadId = this.scope.threadId(ref)
    this.wanted.set(threadId, send)
    this.resume(threadId)
  }

  unwatch(ref: string): void {
    const threadId = this.scope.threadId(ref)
    this.wanted.delete(threadId)
    this.pause(threadId)
  }

  resume(threadId: string): void {
    // Comes before the checks, so that a thread never has two senders, and one that is no longer
    // allowed stops.
    this.pause(threadId)
    const send = this.wanted.get(threadId)
    if (!send || !this.scope.allows(threadId)) return
    const follow = new Follow(threadId, send, this.flushMs)
    this.followed.set(threadId, follow)
    follow.subscribe(this.connection.rpc)
  }

  pause(threadId: string): void {
    this.followed.get(threadId)?.stop()
    this.followed.delete(threadId)
  }

  subscribeAll(): void {
    for (const follow of this.followed.values()) follow.subscribe(this.connection.rpc)
  }

  close(): void {
    for (const threadId of [...this.wanted.keys()]) this.unwatch(threadId)
  }
}
