import { isRecord } from '@varlo/protocol/isRecord'
import {
  type EventOccurrence,
  MCP_EVENTS_ERROR,
  MCP_EVENTS_EXTENSION,
  SUBSCRIPTION_ID_META_KEY,
} from '@varlo/protocol/mcp/events'
import { requestMeta } from '@varlo/protocol/mcp/revisions'
import { Queue } from '@varlo/protocol/queue'
import { VERSION } from '@varlo/protocol/version'
import { switchUnder, whenStopped } from '../../events/stopping'
import type { Message } from '../jsonLines'
import type { Transport } from './stdioTransport'
import { errorAnswer, StreamFailure } from './streamFailure'

const MODERN_META = requestMeta({ name: 'varlo-listen', version: VERSION }, {})
const DISCOVERY_ID = 1

export interface StreamWish {
  name: string
  arguments?: object
  /** Follows what has been handled, so that the next attempt goes on from there. */
  cursor?: string | null
  heartbeatMs?: number
}

export interface StreamListeners {
  onActive?(start: { name: string; cursor: string | null; truncated: boolean; heartbeatMs?: number }): void
  /** The next event waits for it. */
  onEvent(event: EventOccurrence): unknown
  onError?(error: { name: string; code: unknown; message: unknown; data?: unknown }): void
}

export interface AttemptRules {
  /** Failures say which stream they are about. */
  namesStreams?: boolean
  /** Heartbeats that may be missed; without it nobody counts. */
  missedLimit?: number
  closingIsFailure?: boolean
  /** Events that an earlier attempt has handled. */
  handledIds?: { has(id: string): boolean; add(id: string): void }
}

interface OpenStream {
  wish: StreamWish
  queuedCount: number
  watchdog?: NodeJS.Timeout
}

/** One connection to a server: discovery, then a request for each stream, until the first thing that ends it. */
export class Attempt {
  readonly #open = new Map<unknown, OpenStream>()
  readonly #handling = new Queue()
  readonly #life: AbortController
  #isSubscribed = false
  #failure?: StreamFailure
  #handlerFailure?: StreamFailure

  constructor(
    private readonly transport: Transport,
    private readonly wishes: StreamWish[],
    private readonly listeners: StreamListeners,
    private readonly rules: AttemptRules,
    private readonly stop: AbortSignal,
  ) {
    this.#life = switchUnder(stop)
  }

  /** Nothing when it was stopped, or its streams ended by themselves. Events that have arrived are handled first. */
  async run(): Promise<StreamFailure | undefined> {
    const { transport } = this
    transport.onmessage = (message) => this.#receive(message)
    transport.onerror = (error) => this.#end(new StreamFailure(error, true))
    transport.onclose = () => this.#closed()
    this.#discover().catch(transport.onerror)
    await whenStopped(this.#life.signal)
    for (const id of this.#open.keys()) this.#cancel(id, 'client closed stream')
    await this.#handling.settled()
    await Promise.allSettled([(async () => transport.close())()])
    return this.#handlerFailure ?? (this.stop.aborted ? undefined : this.#failure)
  }

  #end(failure?: StreamFailure): void {
    if (!this.#life.signal.aborted) this.#failure = failure
    this.#life.abort()
  }

  #closed(): void {
    if (!this.#isSubscribed) this.#end(new StreamFailure('MCP transport closed', true))
    else
      this.#end(this.rules.closingIsFailure ? new StreamFailure('MCP transport closed unexpectedly', true) : undefined)
  }

  async #discover(): Promise<void> {
    if (this.stop.aborted) return
    await this.transport.start()
    await this.#request(DISCOVERY_ID, 'server/discover', {})
  }

  #receive(message: Message): void {
    const { id, method, params } = message
    if (this.#life.signal.aborted) return
    try {
      if (method === undefined && id === DISCOVERY_ID) this.#discovered(message)
      else if (method === undefined) this.#answered(id, message)
      else if (id === undefined && isRecord(params)) this.#notified(method, params)
    } catch (error) {
      // Any other error is a listener's.
      this.#end(error instanceof StreamFailure ? error : new StreamFailure(error, false))
    }
  }

  #discovered({ result, error }: Message): void {
    if (error) throw errorAnswer('server/discover failed', error)
    const extensions = isRecord(result) && isRecord(result.capabilities) && result.capabilities.extensions
    if (!isRecord(extensions) || !(MCP_EVENTS_EXTENSION in extensions)) {
      throw new StreamFailure(`MCP server did not advertise ${MCP_EVENTS_EXTENSION}`, false)
    }
    this.#isSubscribed = true
    for (const [index, wish] of this.wishes.entries()) {
      const { name, cursor = null, heartbeatMs } = wish
      const id = DISCOVERY_ID + 1 + index
      this.#open.set(id, { wish, queuedCount: 0 })
      const params = { name, arguments: wish.arguments ?? {}, cursor, heartbeatMs }
      this.#request(id, 'events/stream', params).catch(this.transport.onerror)
    }
  }

  #answered(id: unknown, { error }: Message): void {
    const stream = this.#open.get(id)
    if (!stream) return
    this.#forget(id)
    if (error) throw errorAnswer(`events/stream${this.#about(stream)} error`, error)
    if (this.#open.size === 0) this.#end()
  }

  #notified(method: unknown, params: Message): void {
    const id = isRecord(params._meta) && params._meta[SUBSCRIPTION_ID_META_KEY]
    const stream = this.#open.get(id)
    if (!stream) return
    const { wish } = stream
    const { name } = wish
    const error = isRecord(params.error) ? params.error : {}
    const cursor = typeof params.cursor === 'string' ? params.cursor : undefined
    // The cursor must never pass an event that still waits for its handler.
    const isCaughtUp = stream.queuedCount === 0
    stream.watchdog?.refresh()
    switch (method) {
      case 'notifications/events/active': {
        const heartbeatMs = typeof params.heartbeatMs === 'number' ? params.heartbeatMs : undefined
        if (isCaughtUp && cursor) wish.cursor ??= cursor
        this.#watch(id, stream, heartbeatMs)
        const start = cursor ?? (params.cursor === null ? null : (wish.cursor ?? null))
        this.listeners.onActive?.({ name, cursor: start, truncated: Boolean(params.truncated), heartbeatMs })
        break
      }
      case 'notifications/events/heartbeat':
        if (isCaughtUp && cursor) wish.cursor = cursor
        break
      case 'notifications/events/event':
        this.#queue(stream, readOccurrence(params, name))
        break
      case 'notifications/events/error':
        this.listeners.onError?.({ code: MCP_EVENTS_ERROR.INTERNAL_ERROR, message: 'stream error', ...error, name })
        break
      case 'notifications/events/terminated': {
        const { code = MCP_EVENTS_ERROR.FORBIDDEN, message = 'Forbidden' } = error
        throw new StreamFailure(`Subscription${this.#about(stream)} terminated (${code}): ${message}`, false)
      }
    }
  }

  #queue(stream: OpenStream, event: EventOccurrence): void {
    const { handledIds } = this.rules
    stream.queuedCount++
    void this.#handling.run(async () => {
      try {
        if (this.stop.aborted || this.#handlerFailure || handledIds?.has(event.eventId)) return
        await this.listeners.onEvent(event)
        handledIds?.add(event.eventId)
        if (event.cursor) stream.wish.cursor = event.cursor
      } catch (error) {
        this.#handlerFailure = new StreamFailure(error, false)
        this.#end()
      } finally {
        stream.queuedCount--
      }
    })
  }

  #watch(id: unknown, stream: OpenStream, heartbeatMs = 0): void {
    const { missedLimit = 0 } = this.rules
    const limitMs = Math.ceil(heartbeatMs * missedLimit)
    if (limitMs <= 0 || !Number.isFinite(limitMs)) return
    clearTimeout(stream.watchdog)
    stream.watchdog = setTimeout(() => {
      this.#cancel(id, 'heartbeat timeout')
      this.#end(new StreamFailure(`MCP event stream stalled: missed ${missedLimit} heartbeats (${limitMs}ms)`, true))
    }, limitMs)
  }

  #cancel(requestId: unknown, reason: string): void {
    this.#forget(requestId)
    this.transport
      .send({ jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId, reason } })
      .catch(() => {})
  }

  #forget(id: unknown): void {
    clearTimeout(this.#open.get(id)?.watchdog)
    this.#open.delete(id)
  }

  #request(id: number, method: string, params: object): Promise<void> {
    return this.transport.send({ jsonrpc: '2.0', id, method, params: { ...params, _meta: MODERN_META } })
  }

  #about({ wish }: OpenStream): string {
    return this.rules.namesStreams ? ` (${wish.name})` : ''
  }
}

function readOccurrence({ eventId, name, timestamp, data, cursor }: Message, streamName: string): EventOccurrence {
  return {
    eventId: String(eventId ?? ''),
    name: String(name ?? streamName),
    timestamp: String(timestamp ?? new Date().toISOString()),
    data: isRecord(data) ? data : {},
    cursor: String(cursor ?? ''),
  }
}
