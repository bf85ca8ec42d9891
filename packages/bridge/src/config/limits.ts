import { isRecord } from '@varlo/protocol/isRecord'
import type { MachineLimits } from '@varlo/protocol/records'
import { isAccess } from '@varlo/protocol/scales'

export const DEFAULT_LIMITS: Readonly<MachineLimits> = {
  mostOpenAccess: 'suggest',
  slots: 2,
  longestProfileMs: 7 * 24 * 60 * 60 * 1000,
}

export function validateLimits(limits: unknown): MachineLimits {
  const { mostOpenAccess, slots, longestProfileMs } = isRecord(limits) ? limits : {}
  const hasSlots = typeof slots === 'number' && Number.isSafeInteger(slots) && slots >= 0
  const hasSpan = typeof longestProfileMs === 'number' && Number.isFinite(longestProfileMs) && longestProfileMs > 0
  if (!isAccess(mostOpenAccess) || !hasSlots || !hasSpan) throw new Error('Invalid local limits')
  return { mostOpenAccess, slots, longestProfileMs }
}
