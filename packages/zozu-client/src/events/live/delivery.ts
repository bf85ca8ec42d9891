import type { EventOccurrence, EventsProtocolError, LocalMcpEventName } from '@varlo/protocol/mcp/events'
import { Queue } from '@varlo/protocol/queue'
import { formatCursor, positionOf } from '../cursors'
import { SeenIds } from '../seenIds'
import { switchUnder, whenStopped } from '../stopping'
import { isRefusal, mapZozuError } from '../streamErrors'

const MAX_REMEMBERED_IDS = 2000

/** The stream waits for each of these before it goes on. */
export interface StreamConsumer {
  onActive(start: { cursor: string; truncated: boolean }): unknown
  onEvent(event: EventOccurrence): unknown
  onTransientError?(error: EventsProtocolError): unknown
  onTerminated?(error: EventsProtocolError): unknown
}

export interface EventStreamOutcome {
  cursor: string
  terminated: boolean
  terminalError?: EventsProtocolError
}

/** The only way to a live stream's consumer: updates, failures and retries become steps, which run one at a time. */
export class Delivery {
  readonly #steps = new Queue()
  readonly #handedOver = new SeenIds([], MAX_REMEMBERED_IDS)
  readonly #life: AbortController
  #terminalError?: EventsProtocolError
  #failure?: { error: unknown }

  constructor(
    readonly name: LocalMcpEventName,
    /** All up to here has been handed over, or is of no concern. */
    public position: number,
    private readonly consumer: StreamConsumer,
    signal: AbortSignal,
  ) {
    this.#life = switchUnder(signal)
  }

  /** Fires when the stream is over, for whatever reason. */
  get signal(): AbortSignal {
    return this.#life.signal
  }

  /** A step that fails ends the stream with that failure. */
  step(work: () => Promise<unknown>): void {
    this.#steps
      .run(() => this.signal.aborted || work())
      .catch((error) => {
        this.#failure ??= { error }
        this.#life.abort()
      })
  }

  /** A consumer that stops the stream in between gets no further event, and the position stays with its last one. */
  async handOver(events: EventOccurrence[], thenReached = 0): Promise<void> {
    for (const event of events) {
      if (this.signal.aborted) return
      await this.#give(event)
    }
    if (!this.signal.aborted) this.position = Math.max(this.position, thenReached)
  }

  /** For events that could never be read again. */
  async handOverWhole(events: EventOccurrence[]): Promise<void> {
    for (const event of events) await this.#give(event)
  }

  /** For use inside a step. */
  async report(failure: unknown): Promise<void> {
    if (this.signal.aborted) return
    const error = mapZozuError(failure)
    if (!isRefusal(error)) return void (await this.consumer.onTransientError?.(error))
    await this.consumer.onTerminated?.(error)
    this.#terminalError = error
    this.#life.abort()
  }

  async outcome(): Promise<EventStreamOutcome> {
    await whenStopped(this.signal)
    await this.#steps.settled()
    if (this.#failure) throw this.#failure.error
    const terminalError = this.#terminalError
    return { cursor: formatCursor(this.name, this.position), terminated: terminalError !== undefined, terminalError }
  }

  async #give(event: EventOccurrence): Promise<void> {
    if (this.#handedOver.has(event.eventId)) return
    this.#handedOver.add(event.eventId)
    this.position = Math.max(this.position, positionOf(event))
    await this.consumer.onEvent(event)
  }
}
