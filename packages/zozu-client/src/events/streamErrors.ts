import { EventsProtocolError, MCP_EVENTS_ERROR } from '@varlo/protocol/mcp/events'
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

/** What the room refuses it goes on refusing, so that ends a live stream; any other failure passes. */
export function isRefusal(error: unknown): boolean {
  return mapZozuError(error).code !== MCP_EVENTS_ERROR.INTERNAL_ERROR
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
