// Every command loads this file, so all that builds and sends a report loads only when there is one.

import { TelemetryTestError, telemetryDisabled, telemetryTest } from '@varlo/protocol/telemetry/environment'
import { VERSION } from '@varlo/protocol/version'

declare const VARLO_BUILD_SENTRY_DSN: string | undefined
const BUILT_IN_ADDRESS = typeof VARLO_BUILD_SENTRY_DSN === 'string' ? VARLO_BUILD_SENTRY_DSN : ''

let reporter: { address: string; memberId?: string; machineId?: string } | undefined

/** Without an address, or when the person turned reports off, nothing is ever sent. */
export function startTelemetry(address = BUILT_IN_ADDRESS): void {
  reporter = address && !telemetryDisabled(process.env) ? { address } : undefined
  if (reporter) process.once('uncaughtException', reportCrash)
}

export async function sendTestError(): Promise<void> {
  if (telemetryTest(process.env)) await reportError(new TelemetryTestError('A test of error reports.'))
}

export function setTelemetryMachine(memberId?: string, machineId?: string): void {
  if (reporter) reporter = { ...reporter, memberId, machineId }
}

/** Refusals and the system's failures are plain errors; only the engine's own kinds point at our code. */
export function isBug(error: unknown): boolean {
  return !(error instanceof Error) || [TypeError, RangeError, ReferenceError].some((kind) => error instanceof kind)
}

/** Resolves when the report has gone, or has failed to. */
export async function reportError(error: unknown, isCrash = false): Promise<void> {
  if (!reporter) return
  const { address, memberId, machineId } = reporter
  const from = { address, release: `varlo-bridge@${VERSION}` }
  const report = { error, isCrash, memberId, tags: { process: 'bridge', machineId } }
  await import('./sendReport').then(({ sendReport }) => sendReport(from, report)).catch(() => {})
}

async function reportCrash(error: unknown): Promise<void> {
  console.error(error)
  await reportError(error, true)
  process.exit(1)
}
