import { TelemetryTestError } from '@varlo/protocol/telemetry/scrub'
import { SENTRY_DSN } from '../../../shared/buildSettings'
import { desktop } from '../app/desktop'
import type { ReportLibrary } from './reportLibrary'
import { whenIdle } from './whenIdle'

type Use = (library: ReportLibrary) => void

let library: ReportLibrary | undefined
/** Only while the library loads. */
let waiting: Use[] | undefined

export function startTelemetry(): void {
  if (!SENTRY_DSN || desktop.telemetryOff || !desktop.errorReport) return
  waiting = []
  // The library listens for itself once it is there.
  const loading = new AbortController()
  const { signal } = loading
  window.addEventListener('error', ({ error }) => error && reportCaught(error), { signal })
  window.addEventListener('unhandledrejection', ({ reason }) => reportCaught(reason), { signal })
  void loadLibrary().finally(() => loading.abort())
  if (desktop.telemetryTest) reportCaught(new TelemetryTestError('Renderer telemetry test'))
}

/** An error that a boundary caught: it never reaches the page's own error handlers. */
export function reportCaught(error: unknown): void {
  withLibrary(({ captureException }) => captureException(error))
}

/** Whose reports the following ones are. */
export function setTelemetryMember(memberId: string | null): void {
  withLibrary(({ setUser }) => setUser(memberId ? { id: memberId } : null))
}

async function loadLibrary(): Promise<void> {
  await whenIdle()
  const loaded = await import('./reportLibrary').catch(() => undefined)
  const early = waiting ?? []
  waiting = undefined
  library = loaded?.startReports()
  for (const use of early) withLibrary(use)
}

function withLibrary(use: Use): void {
  try {
    if (library) use(library)
    else waiting?.push(use)
  } catch {
    // Whoever reports has trouble enough.
  }
}
