import type { T3Connection } from './connection'
import type { T3Environment } from './environment'
import type { T3Thread } from './records'
import { stateOf } from './threadRules'

/** Which threads have a turn running. What can't join it waits here for its end. */
export class Turns {
  private readonly waiting = new Set<() => void>()
  /** How T3 Code had last told of a thread when a message began a turn in it. */
  private readonly begun = new Map<string, T3Thread | undefined>()

  constructor(
    private readonly connection: Pick<T3Connection, 'synced' | 'closed'>,
    private readonly environment: T3Environment,
  ) {}

  isRunning(threadId: string): boolean {
    const thread = this.environment.threads.get(threadId)
    const isUntold = this.begun.has(threadId) && this.begun.get(threadId) === thread
    return isUntold || (thread !== undefined && (Boolean(thread.activeRunId) || stateOf(thread) === 'working'))
  }

  /** Until T3 Code tells of the turn, the next message must not take the thread for idle. */
  async begin(threadId: string, dispatch: () => Promise<void>): Promise<void> {
    const before = this.environment.threads.get(threadId)
    await dispatch()
    this.begun.set(threadId, before)
  }

  /** Without a connection nobody knows, so it waits on. Closing it ends the wait. */
  async end(threadId: string): Promise<void> {
    const isOver = () => this.connection.closed || (this.connection.synced && !this.isRunning(threadId))
    while (!isOver()) await new Promise<void>((resolve) => this.waiting.add(resolve))
  }

  /** After each word of T3 Code. */
  look(): void {
    const waiting = [...this.waiting]
    this.waiting.clear()
    for (const resolve of waiting) resolve()
  }
}
