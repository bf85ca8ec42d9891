import { jsonLine } from '@varlo/protocol/json'
import { messageOf } from '@varlo/protocol/messageOf'
import { CliError, ZozuApiError } from '../errors'

export function failureLine(error: unknown, asJson: boolean): string {
  const code = error instanceof ZozuApiError || error instanceof CliError ? error.code : 'error'
  const message = messageOf(error)
  return asJson ? jsonLine({ ok: false, error: { code, message } }) : `${code}: ${message}\n`
}
