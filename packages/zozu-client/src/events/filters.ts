import { isRecord } from '@varlo/protocol/isRecord'
import { type EventOccurrence, MESSAGE_EVENT, PAIR_EVENT, TASK_EVENT } from '@varlo/protocol/mcp/events'
import { invalid } from './streamErrors'

export const ALERT_REASONS = ['mention', 'reply', 'everyone', 'direct', 'all', 'given']

/** Matched here, on what a stream delivers: the room is never asked to filter. */
export interface EventFilter {
  /** For matching it must be the thread's root. */
  threadId?: string
  from?: string
  text?: string
  reasons?: string[]
}

/** Where in an event's data its actor's ids and names, and its texts, stand. */
const FIELDS: Record<string, Record<'ids' | 'names' | 'texts', string[]>> = {
  [MESSAGE_EVENT]: {
    ids: ['author.memberId', 'asRun.runId'],
    names: ['author.name', 'author.handle', 'asRun.label'],
    texts: ['preview', 'body', 'title'],
  },
  [PAIR_EVENT]: { ids: ['from.id', 'from.agentId'], names: ['from.name'], texts: ['body'] },
  [TASK_EVENT]: { ids: ['owner.memberId'], names: ['owner.name'], texts: ['title', 'change', 'column', 'state'] },
}
const RUN_FIELDS = { ids: ['runId'], names: ['label', 'harness'], texts: ['state', 'label', 'harness'] }

export function hasEventFilter({ threadId, from, text, reasons = [] }: EventFilter = {}): boolean {
  return [threadId, from, text].some((member) => member !== undefined) || reasons.length > 0
}

export function normalizeActorQuery(query: string): string {
  return comparableName(query.trim().replace(/^<@([^>]+)>$/, '$1'))
}

export function validateEventFilterForStream(name: string, filter: EventFilter = {}): void {
  const { threadId, from, text, reasons = [] } = filter
  if (threadId?.trim() === '') throw invalid('threadId (--thread / --re) must be a non-empty messageId.')
  if (name !== MESSAGE_EVENT) {
    if (threadId !== undefined) throw invalid(`threadId (--thread / --re) is only supported for ${MESSAGE_EVENT}.`)
    if (reasons.length > 0) throw invalid(`reasons (--reason) is only supported for ${MESSAGE_EVENT}.`)
  }
  const unknown = reasons.find((reason) => !ALERT_REASONS.includes(reason))
  if (unknown !== undefined)
    throw invalid(`Unknown alert reason "${unknown}". Expected one of: ${ALERT_REASONS.join(', ')}.`)
  if (from !== undefined && !normalizeActorQuery(from)) throw invalid('from (--from / --by) must be non-empty.')
  if (text === '') throw invalid('text (--text) must be non-empty.')
}

export function matchesEventFilter({ name, data }: EventOccurrence, filter: EventFilter = {}): boolean {
  const { threadId, from, text, reasons = [] } = filter
  const fields = FIELDS[name] ?? RUN_FIELDS
  const textsAt = (paths: string[]) => paths.flatMap((path) => textAt(data, path) || [])
  const ofMessage = (...paths: string[]) => (name === MESSAGE_EVENT ? textsAt(paths) : [])
  if (threadId !== undefined && !ofMessage('replyTo', 'messageId').includes(threadId.trim())) return false
  if (reasons.length > 0 && !ofMessage('reason').some((reason) => reasons.includes(reason))) return false
  const actors = textsAt([...fields.ids, ...fields.names]).map(comparableName)
  if (from !== undefined && !actors.filter(Boolean).includes(normalizeActorQuery(from))) return false
  return text === undefined || textsAt(fields.texts).some((field) => field.toLowerCase().includes(text.toLowerCase()))
}

/** The text at a dotted path, if that is what stands there. */
export function textAt(data: unknown, path: string): string | undefined {
  const value = path.split('.').reduce((inner, name) => (isRecord(inner) ? inner[name] : undefined), data)
  return typeof value === 'string' ? value : undefined
}

function comparableName(name: string): string {
  return name.replace(/^@+/, '').trim().toLowerCase()
}
