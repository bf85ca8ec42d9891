import {
  invalidParams,
  type LocalMcpEventName,
  MESSAGE_EVENT,
  PAIR_EVENT,
  RUN_EVENT,
  TASK_EVENT,
} from '@varlo/protocol/mcp/events'

const PREFIXES = { [MESSAGE_EVENT]: 'addr', [RUN_EVENT]: 'run', [PAIR_EVENT]: 'pair', [TASK_EVENT]: 'task' }

export function cursorPrefix(name: LocalMcpEventName): string {
  return PREFIXES[name]
}

/** Everything up to and including `position` has been seen. */
export function formatCursor(name: LocalMcpEventName, position: number): string {
  return `${cursorPrefix(name)}:${Math.max(0, Math.floor(position))}`
}

/** People may leave the prefix out on a command line; MCP clients may not. */
export function parseCursor(name: LocalMcpEventName, raw: unknown, allowBare = false): number | undefined {
  if (raw === undefined || raw === null) return undefined
  if (allowBare && typeof raw === 'number' && Number.isInteger(raw) && raw >= 0) return raw
  if (typeof raw !== 'string') throw invalidParams('cursor must be a string or null.')
  const prefix = cursorPrefix(name)
  const text = raw.trim()
  const cursor = parseLocalCursor(allowBare && /^\d+$/.test(text) ? `${prefix}:${text}` : text)
  if (cursor?.prefix === prefix) return cursor.seq
  throw invalidParams(`Invalid cursor for ${name}: expected "${prefix}:<number>".`)
}

export function parseLocalCursor(cursor: string): { prefix: string; seq: number } | undefined {
  const [, prefix, digits] = /^(addr|run|pair|task):(\d+)$/.exec(cursor) ?? []
  return prefix && Number.isSafeInteger(Number(digits)) ? { prefix, seq: Number(digits) } : undefined
}

/** Of a cursor that we made ourselves. */
export function positionOf({ cursor }: { cursor: string }): number {
  return parseLocalCursor(cursor)?.seq ?? 0
}

export function shouldAdvanceLocalCursor(current: string | null, candidate: string): boolean {
  if (current === null) return true
  const [from, to] = [parseLocalCursor(current), parseLocalCursor(candidate)]
  return from && to && from.prefix === to.prefix ? to.seq > from.seq : candidate !== current
}

/** Several runs may change in one millisecond: a restart reads that one again, and the seen ids drop the repeats. */
export function durableReplayCursorForEvent(name: string, eventCursor: string): string {
  const cursor = parseLocalCursor(eventCursor)
  return name === RUN_EVENT && cursor?.prefix === 'run' ? formatCursor(RUN_EVENT, cursor.seq - 1) : eventCursor
}
