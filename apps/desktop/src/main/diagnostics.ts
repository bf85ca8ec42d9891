import { homedir, release } from 'node:os'
import type { DiagnosticsReport } from '../shared/desktopInterface'
import { APP_VERSION } from './buildSettings'
import { log, logsDir, recentLines } from './log/log'
import { withoutHome } from './log/logLine'
import type { DesktopShell } from './shell/desktopShell'

const LINES_SEARCHED = 400
const LINES_REPORTED = 40

export function runFacts(shell: DesktopShell, packaged: boolean) {
  return { version: APP_VERSION, ...shell.versions(), platform: process.platform, arch: process.arch, packaged }
}

export function diagnostics(shell: DesktopShell, packaged: boolean): DiagnosticsReport {
  const troubles = recentLines(LINES_SEARCHED).filter((line) => /^\S+ (WARN|ERROR) /.test(line))
  return {
    ...runFacts(shell, packaged),
    osVersion: release(),
    logsDir: withoutHome(logsDir(), homedir()),
    uptimeSeconds: Math.round(process.uptime()),
    recent: troubles.slice(-LINES_REPORTED),
  }
}

export async function openLogs(shell: DesktopShell): Promise<boolean> {
  const isOpen = await shell.openFolder(logsDir())
  if (!isOpen) log.warn('diagnostics', "couldn't open the logs folder")
  return isOpen
}
