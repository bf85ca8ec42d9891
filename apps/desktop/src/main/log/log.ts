import { homedir } from 'node:os'
import { type LogFields, type LogLevel, logThrough } from '../../shared/logRules'
import { addBreadcrumb } from '../reports/telemetry'
import { RotatingFile } from './logFile'
import { formatLine } from './logLine'

const LOG_FILE = 'varlo-zozu.log'
const MAX_WAITING_LINES = 1000
const WRITES_DEBUG = process.env.VARLO_LOG_LEVEL === 'debug'
const HOME = homedir()

let folder = ''
let file: RotatingFile | undefined
let echoes = false
const waiting: string[] = []

export const log = logThrough(writeLog)

export function startLogging(options: { logsDir: string; isDevelopment: boolean }): void {
  folder = options.logsDir
  echoes = options.isDevelopment && process.env.VARLO_LOG_STDOUT !== '0'
  try {
    file = new RotatingFile(folder, LOG_FILE)
    for (const line of waiting.splice(0)) file.write(line)
  } catch {
    // Without a file the lines stay in memory, where the diagnostics still find them.
  }
}

export function logsDir(): string {
  return folder
}

export function recentLines(count: number): string[] {
  return file ? file.tail(count) : waiting.slice(Math.max(0, waiting.length - count))
}

function writeLog(level: LogLevel, scope: string, message: string, fields?: LogFields): void {
  if (level === 'debug' && !WRITES_DEBUG) return
  try {
    const line = formatLine(new Date(), level, scope, message, fields, HOME)
    addBreadcrumb(level, line.slice(line.indexOf('[')))
    if (echoes) process.stdout.write(`${line}\n`)
    if (file) file.write(line)
    else if (waiting.push(line) > MAX_WAITING_LINES) waiting.shift()
  } catch {
    // A line that can't be made or written is lost; whoever logs has other things to do.
  }
}
