import { isRecord } from '@varlo/protocol/isRecord'

// For the answers of outside tools, in which any field may be missing or of another kind.

export function fieldsOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

export function recordsOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}

/** Empty for what is no text. The room would refuse a message with half a character. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value.replace(/\p{Surrogate}/gu, '\ufffd') : ''
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value)
}
