import { refusalReason } from '@varlo/protocol/refusals'
import type { LogFields, LogLevel } from '../../../../shared/logRules'
import { errorFields } from '../../reports/log'

export type CallLog = (level: LogLevel, message: string, fields?: LogFields) => void

export function shortId(id: string): string {
  return id.slice(0, 8)
}

/** Never the message: it can hold anything. */
export function failureFields(error: unknown): { type: string; code?: string } {
  return { type: errorFields(error).type, code: refusalReason(error)?.code }
}

export function wholeSeconds(ms: number): number {
  return Math.round(ms / 1000)
}
