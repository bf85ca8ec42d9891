import { jsonLine } from '@varlo/protocol/json'
import { messageOf } from '@varlo/protocol/messageOf'
import type { Env } from '../home'
import { harmless } from './harmless'

// By name: the start file, which runs hooks, has a copy of these classes of its own.
const ERRORS_WITH_CODE = ['ZozuApiError', 'CliError']
// Codex's sandbox has no network, process numbers of its own, and no right to write into our home.
const SANDBOX_SIGNS = ['network_error', 'not_joined', 'state_not_saved', 'EROFS', 'EACCES', 'EPERM']
const OUTSIDE_SANDBOX =
  "\nIf this ran in Codex's sandbox, that keeps varlo from the room: run it again outside the sandbox (ask for approval)."

export function failureLine(thrown: unknown, asJson: boolean, env: Env = {}): string {
  const error = roomErrorOf(thrown)
  const code = error instanceof Error && ERRORS_WITH_CODE.includes(error.name) && 'code' in error ? error.code : 'error'
  const message = messageOf(error) + (mayBeCodexSandbox(error, env) ? OUTSIDE_SANDBOX : '')
  return asJson ? jsonLine({ ok: false, error: { code, message } }) : harmless(`${code}: ${message}\n`)
}

/** An event stream fails in the codes of MCP, which mean nothing here. */
function roomErrorOf(thrown: unknown): unknown {
  return thrown instanceof Error && thrown.name === 'EventsProtocolError' ? (thrown.cause ?? thrown) : thrown
}

function mayBeCodexSandbox(error: unknown, env: Env): boolean {
  return (
    Boolean(env.CODEX_THREAD_ID) &&
    error instanceof Error &&
    'code' in error &&
    SANDBOX_SIGNS.includes(String(error.code))
  )
}
