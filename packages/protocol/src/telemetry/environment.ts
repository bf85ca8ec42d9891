import type { ScrubOptions } from './scrubEvent'

type Environment = Record<string, string | undefined>

/** Shorter values are too common to take out of a text. */
export const ENV_VALUE_MIN = 8

export class TelemetryTestError extends Error {
  override name = 'TelemetryTestError'
}

export function scrubOptions(env: Environment): ScrubOptions {
  return { envValues: environmentValues(env), home: env.HOME || env.USERPROFILE || undefined }
}

/** Longest first, so that a value inside another one doesn't break that one up. */
export function environmentValues(env: Environment): string[] {
  const values = Object.values(env).filter((value): value is string => (value?.length ?? 0) >= ENV_VALUE_MIN)
  return [...new Set(values)].sort((a, b) => b.length - a.length)
}

export function telemetryDisabled(env: Environment): boolean {
  return !['', '0'].includes(env.VARLO_NO_TELEMETRY ?? '') || env.DO_NOT_TRACK === '1'
}

export function telemetryTest(env: Environment): boolean {
  return env.VARLO_TELEMETRY_TEST === '1'
}
