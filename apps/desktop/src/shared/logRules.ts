export const LEVELS = ['debug', 'info', 'warn', 'error'] as const
export type LogLevel = (typeof LEVELS)[number]

/** Ids, counts, states and reasons: never content, names or tokens. */
export type LogFields = Record<string, unknown>

/** The message is a fixed text; whatever varies goes into the fields. A call never fails. */
export type Log = Record<LogLevel, (scope: string, message: string, fields?: LogFields) => void>

export const MESSAGE_LIMIT = 200
export const FIELD_LIMIT = 120
export const REFUSED_MARK = '[refused]'

const REFUSED =
  /^(token|secret|password|auth|authorization|cookie|key|apiKey|body|text|content|message|query|input|output|data|email|name)$/i

export function isRefusedField(name: string): boolean {
  return REFUSED.test(name)
}

export function logThrough(write: (level: LogLevel, scope: string, message: string, fields?: LogFields) => void): Log {
  return {
    debug: (...line) => write('debug', ...line),
    info: (...line) => write('info', ...line),
    warn: (...line) => write('warn', ...line),
    error: (...line) => write('error', ...line),
  }
}

export type Breadcrumb = NonNullable<ReturnType<typeof breadcrumbOf>>

/** A line as one of the steps that led to an error report. Debug lines are none. */
export function breadcrumbOf(level: LogLevel, message: string, at: number) {
  if (level === 'debug') return undefined
  return {
    category: 'varlo',
    level: level === 'warn' ? 'warning' : level,
    message,
    timestamp: at / 1000,
  } as const
}
