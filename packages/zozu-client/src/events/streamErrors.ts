import { EventsProtocolError, MCP_EVENTS_ERROR, PAIR_EVENT, TASK_EVENT } from '@varlo/protocol/mcp/events'
import { messageOf } from '@varlo/protocol/messageOf'
import { hasCode, ZozuApiError } from '../errors'

export function invalid(message: string): ZozuApiError {
  return new ZozuApiError('invalid', 400, message)
}

export function mapZozuError(error: unknown): EventsProtocolError {
  if (error instanceof EventsProtocolError) return error
  const reason = messageOf(error)
  const code = eventsCodeOf(error)
  const data = code === MCP_EVENTS_ERROR.INVALID_PARAMS ? undefined : { reason }
  return new EventsProtocolError(code, reason, data, { cause: error })
}

/** Such a failure ends a live stream; any other passes. A Pair or a board that is gone won't come back. */
export function isTerminalAuthError(error: unknown, name?: string): boolean {
  const { code } = mapZozuError(error)
  const isGone = code === MCP_EVENTS_ERROR.NOT_FOUND && (name === PAIR_EVENT || name === TASK_EVENT)
  return isGone || code === MCP_EVENTS_ERROR.FORBIDDEN
}

function eventsCodeOf(error: unknown): number {
  if (isRefusedCaller(error)) return MCP_EVENTS_ERROR.FORBIDDEN
  if (hasCode(error, 'not_found')) return MCP_EVENTS_ERROR.NOT_FOUND
  return hasCode(error, 'invalid') ? MCP_EVENTS_ERROR.INVALID_PARAMS : MCP_EVENTS_ERROR.INTERNAL_ERROR
}

function isRefusedCaller(error: unknown): boolean {
  if (!(error instanceof ZozuApiError)) return false
  return ['unauthorized', 'forbidden', 'revoked'].includes(error.code) || [401, 403].includes(error.status)
}
