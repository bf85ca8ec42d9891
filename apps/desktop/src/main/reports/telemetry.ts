// The library that sends reports loads with the first of them, so a start pays nothing for it.

import type { Report } from '@varlo/bridge/telemetry/sendReport'
import { isRecord } from '@varlo/protocol/isRecord'
import { TelemetryTestError, telemetryDisabled, telemetryTest } from '@varlo/protocol/telemetry/scrub'
import { SENTRY_DSN } from '../../shared/buildSettings'
import { type Breadcrumb, breadcrumbOf, type LogLevel } from '../../shared/logRules'
import { channelOf } from '../../shared/updateSpec'
import { APP_VERSION } from '../buildSettings'
import type { AppEvent, DesktopShell } from '../shell/desktopShell'

const KEPT_BREADCRUMBS = 100
const REPORTER = {
  address: SENTRY_DSN,
  release: `varlo-room-desktop@${APP_VERSION}`,
  environment: channelOf(APP_VERSION) === 'test' ? 'test' : 'production',
}

let started = false
const breadcrumbs: Breadcrumb[] = []

export function startTelemetry(shell: Pick<DesktopShell, 'onUncaught' | 'onAppEvent' | 'whenReady'>): boolean {
  if (!SENTRY_DSN || telemetryDisabled(process.env)) return false
  started = true
  shell.onUncaught((error) => reportOwn({ error, isCrash: true }))
  shell.onAppEvent(reportLostProcess)
  if (telemetryTest(process.env)) {
    void shell.whenReady().then(() => reportError(new TelemetryTestError('Main process telemetry test')))
  }
  return true
}

/** For an error that the app has dealt with. The tags are codes, never text of the error's. */
export function reportError(error: unknown, tags?: Record<string, string>): void {
  void reportOwn({ error }, tags)
}

/** The window has no address to report to, and doesn't know the environment's values: it is scrubbed again here. */
export function sendWindowReport(event: unknown): void {
  if (isRecord(event)) void send({ event, tags: { process: 'window' } })
}

export function addBreadcrumb(level: LogLevel, message: string): void {
  const breadcrumb = started && breadcrumbOf(level, message, Date.now())
  if (breadcrumb && breadcrumbs.push(breadcrumb) > KEPT_BREADCRUMBS) breadcrumbs.shift()
}

function reportLostProcess(event: AppEvent): void {
  if (!('reason' in event) || event.reason === 'clean-exit' || event.reason === 'killed') return
  const kind = 'type' in event ? event.type : 'renderer'
  const message = `'${kind}' process exited with '${event.reason.replaceAll(' ', '-')}'`
  void reportOwn({ event: { message, level: 'fatal' } })
}

function reportOwn(report: Report, tags?: Record<string, string>): Promise<void> {
  return send({ ...report, tags: { process: 'main', ...tags }, breadcrumbs: [...breadcrumbs] })
}

async function send(report: Report): Promise<void> {
  if (!started) return
  await import('@varlo/bridge/telemetry/sendReport')
    .then(({ sendReport }) => sendReport(REPORTER, report))
    .catch(() => {})
}
