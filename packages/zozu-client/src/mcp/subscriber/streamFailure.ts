import { isRecord } from '@varlo/protocol/isRecord'
import { MCP_EVENTS_ERROR, METHOD_NOT_FOUND } from '@varlo/protocol/mcp/events'
import { messageOf } from '@varlo/protocol/messageOf'

const { INVALID_PARAMS, NOT_FOUND, FORBIDDEN, UNSUPPORTED } = MCP_EVENTS_ERROR
const TERMINAL_JSONRPC_ERROR_CODES: unknown[] = [
  -32700,
  -32600,
  METHOD_NOT_FOUND,
  INVALID_PARAMS,
  NOT_FOUND,
  FORBIDDEN,
  UNSUPPORTED,
]

/** The end of one attempt to subscribe. When it is final, callers get its `original`. */
export class StreamFailure extends Error {
  override name = 'StreamFailure'
  readonly original: unknown

  constructor(
    cause: unknown,
    readonly retryable: boolean,
  ) {
    super(messageOf(cause))
    this.original = typeof cause === 'string' ? this : cause
  }
}

export function errorAnswer(what: string, error: unknown): StreamFailure {
  const { code = 'unknown', message = 'failed' } = isRecord(error) ? error : ({} as Record<string, unknown>)
  return new StreamFailure(`${what} (${code}): ${message}`, !TERMINAL_JSONRPC_ERROR_CODES.includes(code))
}
