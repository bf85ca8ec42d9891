import { homedir, release } from 'node:os'
import type { DiagnosticsReport } from '../shared/desktopInterface'
import { APP_VERSION } from './buildSettings'
import type { Launch } from './launch'
import { log, logsDir, recentLines } from './log/log'
import { withoutHome } from './log/logLine'
import type { DesktopShell } from './shell/desktopShell'

const LINES_SEARCHED = 400
const LINES_REPORTED = 40

export function runFacts(shell: DesktopShell, { isDevelopment }: Launch) {
  const { platform, arch } = process
  return { version: APP_VERSION, ...shell.versions(), platform, arch, packaged: !isDevelopment }
}

export function diagnostics(shell: DesktopShell, launch: Launch): DiagnosticsReport {
  const troubles = recentLines(LINES_SEARCHED).filter((line) => /^\S+ (WARN|ERROR) /.test(line))
  return {
    ...runFacts(shell, launch),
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
