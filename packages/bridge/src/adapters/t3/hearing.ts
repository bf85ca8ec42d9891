/*
 * Derives a thread's hearing from its provider's turn abilities and reports it when it differs
 * from what was last told. A thread whose provider is still unknown waits in a queue for a
 * projection; projections read elsewhere can be learned from too, which may spare that read.
 */
import type { RunHearing } from '@varlo/protocol'
import { Queue } from '@varlo/protocol/queue'
import type { BridgeEvents } from '../threadTypes'
import type { T3Connection } from './connection'
import type { T3Projection, T3Thread, T3Turns } from './records'
import type { ThreadScope } from './scope'
import { steersCleanly } from './threadRules'

/** Tells whether a thread's run hears room messages during a turn or only between turns. */
export class Hearing {
  // All sessions of a provider are alike, so one projection settles the hearing of all its threads.
  private readonly turnsOf = new Map<string | undefined, T3Turns>()
  private readonly told = new Map<string, RunHearing>()
  private readonly queued = new Set<string>()
  private readonly reads = new Queue()

  constructor(
    private readonly connection: T3Connection,
    private readonly scope: ThreadScope,
    private readonly events: Pick<BridgeEvents, 'threadHearing'>,
  ) {}

  find(thread: T3Thread): void {
    if (this.tell(thread) || this.queued.has(thread.id)) return
    this.queued.add(thread.id)
    void this.reads.run(async () => {
      // While this waited, forget may have withdrawn the thread, or another projection may have
      // settled its provider. Either way no request is needed.
      if (!this.queued.delete(thread.id) || this.tell(thread)) return
      // A failed read tells nothing, and as the thread has left queued, a later find can try
      // again.
      const projection = await this.connection.projection(thread.id).catch(() => undefined)
      if (projection) this.learn(projection, thread)
    })
  }

  learn({ providerSessions }: T3Projection, thread: T3Thread | undefined): void {
    for (const { providerInstanceId, capabilities } of providerSessions) {
      if (capabilities.turns) this.turnsOf.set(providerInstanceId, capabilities.turns)
    }
    // The scope is asked now because sharing may have ended while the projection was read.
    if (thread && this.scope.allows(thread.id)) this.tell(thread)
  }

  forget(threadId: string): void {
    // Without an entry here, the next tell reports even an unchanged hearing.
    this.told.delete(threadId)
    this.queued.delete(threadId)
  }

  /** False while its provider's abilities aren't known. */
  private tell({ id, providerInstanceId }: T3Thread): boolean {
    const turns = this.turnsOf.get(providerInstanceId)
    if (!turns) return false
    const hearing = steersCleanly(turns) ? 'mid_task' : 'between_turns'
    if (this.told.get(id) !== hearing) this.events.threadHearing(id, hearing)
    this.told.set(id, hearing)
    return true
  }
}
