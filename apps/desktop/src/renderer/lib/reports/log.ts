/*
 * Keeps the window's latest log lines and passes each one on, after its message and text fields
 * were redacted and cut. A call on `log` ends in `write`, which stores the line and then hands it
 * to the one follower and to the main process. Whoever logs a caught error passes it through
 * `errorFields` first, which picks the type and a reason fit to be logged.
 */
import { redact, safeMessage } from '@varlo/protocol/telemetry/scrub'
import {
  FIELD_LIMIT,
  isRefusedField,
  type LogFields,
  type LogLevel,
  logThrough,
  MESSAGE_LIMIT,
  REFUSED_MARK,
} from '../../../shared/logRules'
import { desktop } from '../app/desktop'

export interface LogLine {
  at: number
  level: LogLevel
  scope: string
  message: string
  fields: LogFields
}

const KEPT = 400
const lines: LogLine[] = []
let follower: ((line: LogLine) => void) | undefined

export const log = logThrough(write)

/**
 * The live array, not a copy: it changes with the next line, so take what you need at once.
 */
export function recentLines(): readonly LogLine[] {
  return lines
}

/** Hands over the lines so far, and then each new one. */
export function followLog(listener: (line: LogLine) => void): void {
  for (const line of lines) listener(line)
  follower = listener
}

export function format({ message, fields }: LogLine): string {
  const shown = (value: unknown) => (typeof value === 'string' && /\s/.test(value) ? JSON.stringify(value) : value)
  return [message, ...Object.entries(fields).map(([name, value]) => `${name}=${String(shown(value))}`)].join(' ')
}

/** What may be logged of a caught error: its message is the likeliest place for a person's words. */
export function errorFields(error: unknown): { type: string; reason: string } {
  if (typeof error !== 'object' || error === null || !('message' in error)) {
    return { type: typeof error, reason: safeMessage(typeof error, String(error)) }
  }
  const name = 'name' in error && typeof error.name === 'string' ? error.name : ''
  // A subclass that sets no `name` still says `Error` here, so `RoomError` is found by its
  // constructor.
  const type = name && name !== 'Error' ? name : error.constructor?.name || 'Error'
  return { type, reason: safeMessage(type, String(error.message ?? '')) }
}

function write(level: LogLevel, scope: string, message: string, fields: LogFields = {}): void {
  // Redacts before it cuts: half an address at the limit might no longer be recognized as one.
  const line = { at: Date.now(), level, scope, message: redact(message).slice(0, MESSAGE_LIMIT), fields: scrub(fields) }
  if (lines.push(line) > KEPT) lines.shift()
  try {
    follower?.(line)
    desktop.log?.(level, scope, line.message, line.fields)
  } catch {
    // A field that can't cross to the main process leaves the line in the window only.
  }
}

function scrub(fields: LogFields): LogFields {
  const given = Object.entries(fields).filter(([, value]) => value !== undefined)
  return Object.fromEntries(given.map(([name, value]) => [name, scrubField(name, value)]))
}

function scrubField(name: string, value: unknown): unknown {
  // Goes by the name alone, so a number or an object is refused as well.
  if (isRefusedField(name)) return REFUSED_MARK
  return typeof value === 'string' ? redact(value).slice(0, FIELD_LIMIT) : value
}
