import type { T3Selection } from '../threadTypes'
import { T3Error } from './t3client'
import { NOT_SHARED } from './threadRules'

/** The threads that the room may reach. No other is reported, followed, read or written to. */
export class ThreadScope {
  private admitted = new Set<string>()

  constructor(private readonly launched: Map<string, string>) {}

  threadId(ref: string): string {
    return this.launched.get(ref) ?? ref
  }

  /** Ask again after every wait: the thread may have been withdrawn meanwhile. */
  sharedId(ref: string): string {
    const threadId = this.threadId(ref)
    if (!this.allows(threadId)) throw new T3Error('rpc', NOT_SHARED)
    return threadId
  }

  allows(threadId: string): boolean {
    return this.admitted.has(threadId) || this.isFromZozu(threadId)
  }

  isFromZozu(threadId: string): boolean {
    return [...this.launched.values()].includes(threadId)
  }

  addLaunch(runId: string, threadId: string): void {
    this.launched.set(runId, threadId)
  }

  /** Threads picked in one environment mean nothing in another. Gives what changed. */
  apply(selection: T3Selection, environmentId: string | undefined): { withdrawn: string[]; admitted: string[] } {
    const before = this.admitted
    const applies = selection.environmentId === undefined || selection.environmentId === environmentId
    this.admitted = new Set(applies ? selection.threads : [])
    return {
      withdrawn: [...before].filter((threadId) => !this.allows(threadId)),
      admitted: [...this.admitted].filter((threadId) => !before.has(threadId)),
    }
  }
}
