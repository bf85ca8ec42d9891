import { cutWhole } from './cutWhole'
import { isRecord } from './isRecord'
import { wellFormed } from './wellFormed'

// Outside programs grow without us, so any field of theirs may be missing or of another kind. None of these fails.

type Fields = Record<string, unknown>

export function recordOf(value: unknown): Fields | undefined {
  return isRecord(value) ? value : undefined
}

/** Empty for what is no record. */
export function fieldsOf(value: unknown): Fields {
  return recordOf(value) ?? {}
}

export function recordsOf(value: unknown): Fields[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}

/** A text that says something, without half a character: the room would refuse that. */
export function textOf(value: unknown, most = Number.POSITIVE_INFINITY): string | undefined {
  if (typeof value !== 'string' || value === '') return undefined
  return wellFormed(value.length > most ? cutWhole(value, most) : value)
}

export function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}
