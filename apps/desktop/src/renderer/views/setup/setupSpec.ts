import type { PermissionsState } from '../../../shared/permissionsSpec'
import type { PairSource } from '../../lib/app/pairing'

export const CALL_PERMISSIONS = ['microphone', 'camera', 'screen'] as const

export type ReplaceChoice = 'no' | 'asked' | 'confirmed'
export type PairView = 'unavailable' | 'checking' | 'unknown' | 'form' | 'confirm-replace' | 'linked'

type PairFacts = Pick<PairSource, 'available' | 'current'> & { linkedNow: boolean; replace: ReplaceChoice }

/** A pairing that couldn't be read never gets the form: it would be replaced by accident. */
export function pairView({ available, current, linkedNow, replace }: PairFacts): PairView {
  if (!available) return 'unavailable'
  if (linkedNow) return 'linked'
  if (!current) return 'checking'
  if (current.status === 'unknown') return 'unknown'
  if (current.status === 'unpaired' || replace === 'confirmed') return 'form'
  return replace === 'asked' ? 'confirm-replace' : 'linked'
}

export function allowedForCalls(state: PermissionsState | null): number {
  return CALL_PERMISSIONS.filter((kind) => state?.statuses[kind] === 'granted').length
}

export function isMacWindow(): boolean {
  return navigator.platform.startsWith('Mac')
}
