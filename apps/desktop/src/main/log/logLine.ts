import { redact } from '@varlo/protocol/telemetry/scrub'
import {
  FIELD_LIMIT,
  isRefusedField,
  type LogFields,
  type LogLevel,
  MESSAGE_LIMIT,
  REFUSED_MARK,
} from '../../shared/logRules'

export const MAX_FIELDS = 20

const MAX_LINE_BYTES = 8192
const RAW_TEXT_LIMIT = 480
const MAX_DEPTH = 2
const MAX_MEMBERS = 20
const CUT = ' …[cut]'
const SCOPE = /^[A-Za-z][\w.:-]{0,40}$/
const FIELD_NAME = /^[A-Za-z][\w.-]{0,40}$/

export function formatLine(
  at: Date,
  level: LogLevel,
  scope: string,
  message: string,
  fields: LogFields = {},
  home?: string,
): string {
  const head = [at.toISOString(), level.toUpperCase().padEnd(5), `[${SCOPE.test(scope) ? scope : 'other'}]`]
  const line = [...head, scrubText(message, MESSAGE_LIMIT, home), ...formatFields(fields, home)].join(' ')
  return cutToBytes(line, MAX_LINE_BYTES)
}

export function cutToBytes(text: string, bytes: number): string {
  if (Buffer.byteLength(text) <= bytes) return text
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(Math.max(0, bytes - Buffer.byteLength(CUT))))
  return text.slice(0, read) + CUT
}

export function withoutHome(text: string, home: string | undefined): string {
  return home && home.length > 1 ? text.replaceAll(home, '~') : text
}

function formatFields(fields: LogFields, home: string | undefined): string[] {
  const written: string[] = []
  let dropped = 0
  for (const [name, value] of Object.entries(fields)) {
    if (written.length === MAX_FIELDS) {
      dropped++
      continue
    }
    const text = FIELD_NAME.test(name) ? scrubField(name, value, home) : undefined
    if (text !== undefined) written.push(`${name}=${text}`)
  }
  return dropped > 0 ? [...written, `fieldsDropped=${dropped}`] : written
}

function scrubField(name: string, value: unknown, home: string | undefined): string | undefined {
  if (isRefusedField(name)) return REFUSED_MARK
  if (value === undefined) return undefined
  if (typeof value === 'number') return String(Math.round(value * 1000) / 1000)
  if (value === null || typeof value === 'boolean') return String(value)
  const raw = typeof value === 'string' ? value.slice(0, RAW_TEXT_LIMIT) : serialise(value)
  const text = scrubText(raw, FIELD_LIMIT, home)
  return /[\s="]/.test(text) ? JSON.stringify(text) : text
}

function serialise(value: unknown): string {
  try {
    return JSON.stringify(bounded(value, 0)) ?? String(value)
  } catch {
    return Object.prototype.toString.call(value)
  }
}

function bounded(value: unknown, depth: number): unknown {
  if (typeof value === 'string') return value.slice(0, FIELD_LIMIT)
  if (typeof value !== 'object' || value === null) return value
  if (depth >= MAX_DEPTH) return '[…]'
  if (Array.isArray(value)) return value.slice(0, MAX_MEMBERS).map((member) => bounded(member, depth + 1))
  const members = Object.entries(value).slice(0, MAX_MEMBERS)
  return Object.fromEntries(members.map(([name, member]) => [name, bounded(member, depth + 1)]))
}

function scrubText(text: string, limit: number, home: string | undefined): string {
  const scrubbed = redact(withoutHome(text, home)).replace(/\s+/g, ' ')
  return scrubbed.length > limit ? `${scrubbed.slice(0, limit)}…` : scrubbed
}
