import { numberOf, recordOf, textOf } from '@varlo/protocol/foreignValues'
import { isRecord } from '@varlo/protocol/isRecord'
import { MCP_EVENTS_ERROR, MCP_EVENTS_EXTENSION } from '@varlo/protocol/mcp/events'
import { requestMeta, STATELESS_REVISION } from '@varlo/protocol/mcp/revisions'
import { leadsToLocalRoom } from '@varlo/room-host/local/connections'
import { roomFetch } from '@varlo/room-host/local/roomFetch'
import type { Fetch } from '../client/requests'
import { networkError } from '../errors'
import { cursorOf, type RemoteEvent, readRemoteEvent } from '../webhooks/remoteEvent'
import { encodeMcpRoutingHeader, McpJsonRpcError, readResult } from './jsonRpc'

const META = requestMeta(
  { name: 'varlo-room-client', version: '1.0.0' },
  { extensions: { [MCP_EVENTS_EXTENSION]: {} } },
)
const NAMED_METHODS = ['events/poll', 'events/subscribe', 'events/unsubscribe', 'tools/call']
const DEFAULT_MAX_PAGES = 50

export interface RemoteStream {
  name: string
  arguments?: object
}

export interface RemotePoll extends RemoteStream {
  cursor?: string | null
  maxEvents?: number
  maxAgeMs?: number
}

export interface WebhookWish extends RemoteStream {
  url: string
  secret: string
  cursor?: string | null
  ttlMs?: number
  maxAgeMs?: number
}

/**
 * For any MCP server that offers the events extension over HTTP. There is no handshake and no session: each request
 * says who asks. What is malformed inside a good answer is left out.
 */
export class McpRemoteEventsClient {
  readonly url: string
  readonly #token?: string
  readonly #fetch: Fetch
  #lastId = 0

  constructor(options: { url: string; token?: string; fetch?: Fetch }) {
    this.url = options.url
    this.#token = options.token
    this.#fetch = options.fetch ?? (leadsToLocalRoom(options.url) ? roomFetch : fetch)
  }

  async call(method: string, params: Record<string, unknown> = {}, signal?: AbortSignal) {
    const id = ++this.#lastId
    const name = NAMED_METHODS.includes(method) && textOf(params.name)
    const headers = {
      'content-type': 'application/json',
      accept: 'application/json, text/event-stream',
      'mcp-protocol-version': STATELESS_REVISION,
      'mcp-method': encodeMcpRoutingHeader(method),
      ...(name && { 'mcp-name': encodeMcpRoutingHeader(name) }),
      ...(this.#token && { authorization: `Bearer ${this.#token}` }),
    }
    const body = JSON.stringify({ jsonrpc: '2.0', id, method, params: { ...params, _meta: META } })
    const response = await this.#fetch(this.url, { method: 'POST', headers, body, signal }).catch((error) => {
      throw networkError(`Could not reach ${this.url}`, error)
    })
    return readResult(response, method, id).catch((error) => {
      if (response.status === 401 && !this.#token) error.message += ' Pass --token, or set VARLO_MCP_TOKEN.'
      throw error
    })
  }

  async discover() {
    const result = await this.call('server/discover')
    const capabilities = recordOf(result.capabilities)
    const extension = recordOf(capabilities?.extensions)?.[MCP_EVENTS_EXTENSION] ?? false
    return {
      protocolVersion: textOf(result.protocolVersion),
      serverInfo: recordOf(result.serverInfo),
      capabilities,
      eventsSupported: extension !== false,
      eventsExtension: recordOf(extension),
    }
  }

  async listEvents(cursor?: string) {
    const { events, nextCursor } = await this.call('events/list', { cursor })
    return { events: listOf(events).filter(isRecord).flatMap(readDescriptor), nextCursor: textOf(nextCursor) }
  }

  async poll({ name, arguments: args, cursor = null, maxEvents, maxAgeMs }: RemotePoll, signal?: AbortSignal) {
    const result = await this.call('events/poll', { name, arguments: args, cursor, maxEvents, maxAgeMs }, signal)
    return {
      resultType: textOf(result.resultType),
      events: listOf(result.events).flatMap((event) => readRemoteEvent(event) ?? []),
      cursor: cursorOf(result.cursor) ?? null,
      truncated: result.truncated === true,
      hasMore: result.hasMore === true,
      nextPollMs: numberOf(result.nextPollMs),
    }
  }

  /** Page after page, until there is no more, the server repeats itself or `maxPages` have been read. */
  async pollAll(poll: RemotePoll, maxPages = DEFAULT_MAX_PAGES) {
    const events: RemoteEvent[] = []
    const returned = new Set<string>()
    let truncated = false
    for (let pages = 1, next = poll.cursor; ; pages++) {
      const { cursor, hasMore, ...page } = await this.poll({ ...poll, cursor: next })
      events.push(...page.events)
      truncated ||= page.truncated
      if (!hasMore || cursor === null || returned.has(cursor) || pages >= maxPages) {
        return { events, cursor, truncated, hasMore, pages }
      }
      returned.add(cursor)
      next = cursor
    }
  }

  async subscribeWebhook(
    { name, arguments: args, url, secret, cursor, ttlMs, maxAgeMs }: WebhookWish,
    signal?: AbortSignal,
  ) {
    const params = { name, arguments: args, delivery: { mode: 'webhook', url, secret }, cursor, ttlMs, maxAgeMs }
    const result = await this.call('events/subscribe', params, signal)
    const id = textOf(result.id)
    if (id) return { id, refreshBefore: textOf(result.refreshBefore), cursor: cursorOf(result.cursor) }
    throw new McpJsonRpcError('events/subscribe response missing subscription id.', MCP_EVENTS_ERROR.INTERNAL_ERROR)
  }

  async unsubscribe({ name, arguments: args }: RemoteStream, url: string, signal?: AbortSignal) {
    const params = { name, arguments: args, delivery: { mode: 'webhook', url } }
    const { resultType, unsubscribed } = await this.call('events/unsubscribe', params, signal)
    return {
      resultType: textOf(resultType),
      unsubscribed: typeof unsubscribed === 'boolean' ? unsubscribed : undefined,
    }
  }
}

function readDescriptor({
  name,
  description,
  delivery,
  inputSchema,
  payloadSchema,
  outputSchema,
}: Record<string, unknown>) {
  if (typeof name !== 'string' || !name) return []
  return {
    name,
    description: textOf(description),
    delivery: Array.isArray(delivery) ? delivery.filter((mode) => typeof mode === 'string') : undefined,
    inputSchema: recordOf(inputSchema),
    payloadSchema: recordOf(payloadSchema),
    outputSchema: recordOf(outputSchema),
  }
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}
