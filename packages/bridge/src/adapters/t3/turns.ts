import type { T3Connection } from './connection'
import type { T3Environment } from './environment'
import type { T3Thread } from './records'
import { stateOf } from './threadRules'

// T3 Code tells of a turn at once. After this long, none has begun.
const UNTOLD_MS = 10_000

/** Which threads have a turn running. What can't join it waits here for its end. */
export class Turns {
  private readonly waiting = new Set<() => void>()
  /** How a thread stood when a message went out that begins a turn in it. */
  private readonly begun = new Map<string, { standing: string }>()

  constructor(
    private readonly connection: Pick<T3Connection, 'synced' | 'closed'>,
    private readonly environment: Pick<T3Environment, 'threads'>,
  ) {}

  isRunning(threadId: string): boolean {
    return this.isUntold(threadId) || isAtWork(this.environment.threads.get(threadId))
  }

  /** T3 Code shows the thread, and that its first turn has begun if it has a prompt. */
  hasBegun(threadId: string, hasPrompt: boolean): boolean {
    const thread = this.environment.threads.get(threadId)
    return thread !== undefined && (!hasPrompt || isAtWork(thread) || stateOf(thread) !== 'unknown')
  }

  /** Until T3 Code tells of the turn, the next message must not take the thread for idle. */
  async begin(threadId: string, dispatch: () => Promise<unknown>): Promise<void> {
    const begun = { standing: standingOf(this.environment.threads.get(threadId)) }
    const forget = () => {
      if (this.begun.get(threadId) === begun) this.begun.delete(threadId)
      this.look()
    }
    this.begun.set(threadId, begun)
    try {
      await dispatch()
      setTimeout(forget, UNTOLD_MS).unref()
    } catch (error) {
      forget()
      throw error
    }
  }

  /** Without a connection nobody knows, so it waits on. Closing it ends the wait. */
  end(threadId: string): Promise<void> {
    return this.until(() => this.connection.synced && !this.isRunning(threadId))
  }

  /** Looks anew after each word of T3 Code. */
  async until(isSo: () => boolean): Promise<void> {
    while (!this.connection.closed && !isSo()) await new Promise<void>((resolve) => this.waiting.add(resolve))
  }

  /** After each word of T3 Code. */
  look(): void {
    for (const threadId of this.begun.keys()) if (!this.isUntold(threadId)) this.begun.delete(threadId)
    const waiting = [...this.waiting]
    this.waiting.clear()
    for (const resolve of waiting) resolve()
  }

  /** A new title or mode says nothing of the turn. */
  private isUntold(threadId: string): boolean {
    const begun = this.begun.get(threadId)
    return begun?.standing === standingOf(this.environment.threads.get(threadId))
  }
}

function isAtWork(thread: T3Thread | undefined): boolean {
  return thread !== undefined && (Boolean(thread.activeRunId) || stateOf(thread) === 'working')
}

function standingOf(thread: T3Thread | undefined): string {
  return `${stateOf(thread ?? {})} ${thread?.activeRunId ?? ''}`
}
