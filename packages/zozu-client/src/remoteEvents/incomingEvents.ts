import { shouldAdvanceEventCursor } from '@varlo/protocol/mcp/remoteCursors'
import { Queue } from '@varlo/protocol/queue'
import type { SeenIds } from '../events/seenIds'
import type { RemoteEvent } from '../webhooks/remoteEvent'

export interface EventMeta {
  source: 'webhook' | 'gap_poll'
  subscriptionId?: string
}

/** Hands each event of a subscription to its handler once, however it came and however often, and keeps the cursor. */
export class IncomingEvents {
  /** An event has moved the cursor since the start. */
  hasMoved = false
  readonly #turns = new Queue()

  constructor(
    public cursor: string | null,
    readonly seen: SeenIds,
    private readonly onEvent: (event: RemoteEvent, meta: EventMeta) => unknown,
  ) {}

  /** False for a repeat. When the handler fails nothing is recorded, and the event may come again. */
  dispatch(event: RemoteEvent, meta: EventMeta): Promise<boolean> {
    return this.#turns.run(async () => {
      const isNew = !this.seen.has(event.eventId)
      if (isNew) await this.onEvent(event, meta)
      if (isNew) this.seen.add(event.eventId)
      // A repeat's opaque cursor may well lie behind ours.
      if (this.offer(event.cursor, isNew)) this.hasMoved = true
      return isNew
    })
  }

  /** Whether the cursor moved. The room's own cursors never go back. */
  offer(candidate: string | null | undefined, mayReplaceOpaque: boolean): boolean {
    if (typeof candidate !== 'string' || !shouldAdvanceEventCursor(this.cursor, candidate, mayReplaceOpaque))
      return false
    this.cursor = candidate
    return true
  }
}
