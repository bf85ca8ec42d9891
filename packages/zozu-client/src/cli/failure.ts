import { jsonLine } from '@varlo/protocol/json'
import { messageOf } from '@varlo/protocol/messageOf'

// By name: the start file, which runs hooks, has a copy of these classes of its own.
const ERRORS_WITH_CODE = ['ZozuApiError', 'CliError']

export function failureLine(error: unknown, asJson: boolean): string {
  const code = error instanceof Error && ERRORS_WITH_CODE.includes(error.name) && 'code' in error ? error.code : 'error'
  const message = messageOf(error)
  return asJson ? jsonLine({ ok: false, error: { code, message } }) : `${code}: ${message}\n`
}
