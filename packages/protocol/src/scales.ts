/** From the least to the most open. */
export const ACCESS_LEVELS = ['watch', 'suggest', 'drive', 'open'] as const
export type Access = (typeof ACCESS_LEVELS)[number]

/** From the safest to the freest. */
export const RUNTIME_MODES = ['approval-required', 'auto-accept-edits', 'auto', 'full-access'] as const
export type RuntimeMode = (typeof RUNTIME_MODES)[number]

export function accessRank(level: unknown): number {
  return rankOn(ACCESS_LEVELS, level)
}

export function isAccess(value: unknown): value is Access {
  return accessRank(value) >= 0
}

export function minAccess(a: Access, b: Access): Access {
  return accessRank(a) <= accessRank(b) ? a : b
}

export function runtimeModeRank(mode: unknown): number {
  return rankOn(RUNTIME_MODES, mode)
}

export function isRuntimeMode(value: unknown): value is RuntimeMode {
  return runtimeModeRank(value) >= 0
}

function rankOn(scale: readonly unknown[], value: unknown): number {
  return scale.indexOf(value)
}
