import type { DiagnosticsReport } from '../../../../shared/desktopInterface'
import { format, type LogLine } from '../../../lib/reports/log'

const MAX_WINDOW_LINES = 30

/** Nothing private can be in it: log lines were scrubbed when they were written. */
export function summary(report: DiagnosticsReport | null, call: object, lines: readonly LogLine[]): string {
  const troubles = lines.filter(({ level }) => level === 'warn' || level === 'error').slice(-MAX_WINDOW_LINES)
  const pairs = Object.entries(call).map(([key, value]) => `${key}=${value}`)
  return [
    'Varlo Roda diagnostics',
    report ? appLine(report) : "App: (the main process didn't answer)",
    report ? `Logs: ${report.logsDir}` : '',
    `Call: ${pairs.join(' ')}`,
    '',
    'Recent warnings and errors (app):',
    report?.recent.join('\n') || '(none)',
    '',
    'Recent warnings and errors (window, since it opened):',
    troubles.map(windowLine).join('\n') || '(none)',
  ].join('\n')
}

function appLine({
  version,
  packaged,
  shell,
  chrome,
  platform,
  osVersion,
  arch,
  uptimeSeconds,
}: DiagnosticsReport): string {
  const app = `App ${version}${packaged ? '' : ' (development)'}`
  return `${app}, ${shell}, Chrome ${chrome}, ${platform} ${osVersion} ${arch}, up ${Math.round(uptimeSeconds / 60)} min`
}

function windowLine(line: LogLine): string {
  return `${new Date(line.at).toISOString()} ${line.level.toUpperCase()} [renderer:${line.scope}] ${format(line)}`
}
