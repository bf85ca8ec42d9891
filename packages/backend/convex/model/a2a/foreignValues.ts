import { cutWhole } from '@varlo/protocol/cutWhole'
import { isRecord } from '@varlo/protocol/isRecord'
import { wellFormed } from '@varlo/protocol/shapes'

// A gateway may send anything. These make of it what the room can store.

export function textOf(value: unknown, most: number): string | undefined {
  return typeof value === 'string' && value !== '' ? wellFormed(cutWhole(value, most)) : undefined
}

export function recordOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

export function recordsIn(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}
