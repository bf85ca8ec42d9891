import { LOCAL_MCP_EVENT_DESCRIPTORS } from '@varlo/protocol/mcp/eventDescriptors'
import { readDuration, readEventName, readMaxAge, readMaxEvents } from '@varlo/protocol/mcp/eventParams'
import {
  EventsProtocolError,
  LOCAL_MCP_EVENT_NAMES,
  MCP_EVENTS_ERROR,
  SUBSCRIPTION_ID_META_KEY,
} from '@varlo/protocol/mcp/events'
import { COMPLETE } from '@varlo/protocol/mcp/revisions'
import type { ZozuClient } from '../client/zozuClient'
import { HeardNotes, noteHeard } from '../events/heard'
import { streamZozuEvents } from '../events/live/liveStream'
import { pollZozuEvents } from '../events/poll'
import { clamp } from '../waits/clock'

const DEFAULT_HEARTBEAT_MS = 30_000

type Params = Record<string, unknown>

interface Request {
  requestId: string | number
  /** Fires when the client cancels the request, or goes away. */
  signal: AbortSignal
  notify(notification: { method: string; params: Params }): Promise<void>
}

type Method = (client: ZozuClient, params: Params, request: Request) => Promise<Params>

export const LOCAL_EVENT_METHODS = new Map<string, Method>([
  ['events/list', async () => ({ ...COMPLETE, events: LOCAL_MCP_EVENT_DESCRIPTORS })],
  ['events/poll', poll],
  ['events/stream', stream],
  ['events/subscribe', refuseWebhooks],
  ['events/unsubscribe', refuseWebhooks],
])

async function poll(client: ZozuClient, params: Params, { signal }: Request) {
  const page = await pollZozuEvents(client, { ...readStream(params), maxEvents: readMaxEvents(params), signal })
  await noteHeard(client, page.events)
  return page
}

/** One request is one subscription: its notifications carry the request's id, and its answer is its end. */
async function stream(client: ZozuClient, params: Params, { requestId, signal, notify }: Request) {
  const options = { ...readStream(params), signal }
  const heartbeatMs = clamp(Math.round(readDuration(params, 'heartbeatMs') ?? DEFAULT_HEARTBEAT_MS), 1000, 60_000)
  const _meta = { [SUBSCRIPTION_ID_META_KEY]: requestId }
  let cursor: string | null = null
  let heartbeat: NodeJS.Timeout | undefined
  let isOver = false
  const notes = new HeardNotes(client)

  /** A heartbeat goes out only after a whole interval without anything else. */
  async function send(kind: string, content: object): Promise<void> {
    clearTimeout(heartbeat)
    await notify({ method: `notifications/events/${kind}`, params: { ...content, _meta } })
    clearTimeout(heartbeat)
    if (!isOver) heartbeat = setTimeout(() => send('heartbeat', { cursor }).catch(() => {}), heartbeatMs).unref()
  }

  try {
    await streamZozuEvents(client, options, {
      onActive(start) {
        cursor = start.cursor
        return send('active', { ...start, heartbeatMs })
      },
      async onEvent(event) {
        cursor = event.cursor
        await send('event', event)
        notes.add(event)
      },
      onTransientError: (error) => send('error', { error: error.toJSON() }),
      onTerminated: (error) => send('terminated', { error: error.toJSON() }),
    })
    await notes.settled()
    return { ...COMPLETE, _meta }
  } finally {
    isOver = true
    clearTimeout(heartbeat)
  }
}

function refuseWebhooks(): never {
  throw new EventsProtocolError(
    MCP_EVENTS_ERROR.UNSUPPORTED,
    'Webhook delivery is not supported on local stdio varlo-mcp; use events/stream (push) or events/poll, ' +
      'or connect to the remote /mcp endpoint for webhooks.',
    { feature: 'deliveryMode', value: 'webhook' },
  )
}

function readStream(params: Params) {
  const name = readEventName(params, LOCAL_MCP_EVENT_NAMES)
  return { name, arguments: params.arguments, cursor: params.cursor, maxAgeMs: readMaxAge(params) }
}
