export const MCP_EVENTS_EXTENSION = 'io.modelcontextprotocol/events'
export const SUBSCRIPTION_ID_META_KEY = 'io.modelcontextprotocol/subscriptionId'

export const MESSAGE_EVENT = 'zozu.message.addressed'
export const RUN_EVENT = 'zozu.run.changed'
export const PAIR_EVENT = 'zozu.pair.message'
export const TASK_EVENT = 'zozu.task.changed'

export const LOCAL_MCP_EVENT_NAMES = [MESSAGE_EVENT, RUN_EVENT, PAIR_EVENT, TASK_EVENT] as const

export type LocalMcpEventName = (typeof LOCAL_MCP_EVENT_NAMES)[number]

export const MCP_EVENTS_ERROR = {
  INVALID_PARAMS: -32602,
  INTERNAL_ERROR: -32603,
  NOT_FOUND: -32023,
  FORBIDDEN: -32024,
  UNSUPPORTED: -32026,
} as const

export const METHOD_NOT_FOUND = -32601

/** Answered as the JSON-RPC error of the request that failed with it. */
export class EventsProtocolError extends Error {
  override name = 'EventsProtocolError'

  constructor(
    readonly code: number,
    message: string,
    readonly data?: Record<string, unknown>,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }

  toJSON() {
    return { code: this.code, message: this.message, data: this.data }
  }
}

export interface EventOccurrence {
  eventId: string
  name: string
  timestamp: string
  data: Record<string, unknown>
  /** Just past this event. */
  cursor: string
}

/** An event before it has an id and a cursor. The room and its clients must arrive at the same id. */
export interface EventFacts {
  name: LocalMcpEventName
  /** What tells it from every other event of its name. */
  identity: (string | number)[]
  at: number
  data: Record<string, unknown>
  /** The number in its cursor. */
  position: number
}

/** A message's alert has the first three, and one about work that an agent was given the next three. */
export interface AlertFacts {
  messageId?: string
  channelId?: string
  channel?: object
  runId?: string
  taskId?: string
  title?: string
  author?: object
  asRun?: object
  reason: string
  preview: string
  replyTo?: string
  at: number
  seq: number
}

export function isLocalMcpEventName(text: string): text is LocalMcpEventName {
  return LOCAL_MCP_EVENT_NAMES.some((name) => name === text)
}

export function invalidParams(message: string): EventsProtocolError {
  return new EventsProtocolError(MCP_EVENTS_ERROR.INVALID_PARAMS, message)
}

export function alertFacts(alert: AlertFacts): EventFacts {
  const { messageId, channelId, channel, author, asRun, reason, preview, replyTo, at, seq } = alert
  const work = alert.runId ? { runId: alert.runId, taskId: alert.taskId, title: alert.title } : {}
  const ofMessage = { messageId, channelId, channel, author, asRun }
  const data = { ...ofMessage, ...work, reason, preview, replyTo: replyTo || undefined, at, seq }
  return { name: MESSAGE_EVENT, identity: [messageId ?? alert.runId ?? '', seq], at, data, position: seq }
}

export function runChangeFacts(change: { runId: string; state: string; stateChangedAt: number }): EventFacts {
  const { runId, state, stateChangedAt: at } = change
  return { name: RUN_EVENT, identity: [runId, state, at], at, data: change, position: at }
}

/** `digest` gives the first 16 bytes of a text's SHA-256 in base64url: Node and the room each have their own way. */
export function toOccurrence(facts: EventFacts, cursor: string, digest: (seed: string) => string): EventOccurrence {
  const { name, identity, at, data } = facts
  const eventId = `evt_${digest([name, ...identity].join(':'))}`
  return { eventId, name, timestamp: new Date(at).toISOString(), data, cursor }
}
