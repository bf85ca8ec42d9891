import { EventsProtocolError, MCP_EVENTS_ERROR, PAIR_EVENT, TASK_EVENT } from '@varlo/protocol/mcp/events'
import { messageOf } from '@varlo/protocol/messageOf'
import { hasCode, ZozuApiError } from '../errors'

export function invalid(message: string): ZozuApiError {
  return new ZozuApiError('invalid', 400, message)
}

export function mapZozuError(error: unknown): EventsProtocolError {
  if (error instanceof EventsProtocolError) return error
  const reason = messageOf(error)
  if (isRefusedCaller(error)) return new EventsProtocolError(MCP_EVENTS_ERROR.FORBIDDEN, reason, { reason })
  if (hasCode(error, 'not_found')) return new EventsProtocolError(MCP_EVENTS_ERROR.NOT_FOUND, reason, { reason })
  if (hasCode(error, 'invalid')) return new EventsProtocolError(MCP_EVENTS_ERROR.INVALID_PARAMS, reason)
  return new EventsProtocolError(MCP_EVENTS_ERROR.INTERNAL_ERROR, reason, { reason })
}

/** Such a failure ends a live stream; any other passes. A Pair or a board that is gone won't come back. */
export function isTerminalAuthError(error: unknown, name?: string): boolean {
  const { code } = mapZozuError(error)
  const isGone = code === MCP_EVENTS_ERROR.NOT_FOUND && (name === PAIR_EVENT || name === TASK_EVENT)
  return isGone || code === MCP_EVENTS_ERROR.FORBIDDEN
}

function isRefusedCaller(error: unknown): boolean {
  if (!(error instanceof ZozuApiError)) return false
  return ['unauthorized', 'forbidden', 'revoked'].includes(error.code) || [401, 403].includes(error.status)
}
