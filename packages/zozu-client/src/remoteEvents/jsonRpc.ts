import { numberOf, recordOf, textOf } from '@varlo/protocol/foreignValues'
import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import { MCP_EVENTS_ERROR } from '@varlo/protocol/mcp/events'

const SERVER_ERROR = -32000

export class McpJsonRpcError extends Error {
  override name = 'McpJsonRpcError'

  constructor(
    message: string,
    readonly code: number,
    readonly httpStatus?: number,
    readonly data?: unknown,
  ) {
    super(message)
  }
}

/** The `result` of an answer, be it JSON or an event stream. The server's own error wins over the HTTP status. */
export async function readResult(response: Response, method: string, id: number): Promise<Record<string, unknown>> {
  const { status, ok, headers } = response
  const body = await response.text()
  const isStream = headers.get('content-type')?.toLowerCase().includes('text/event-stream')
  const message = isStream ? parseSseJsonRpc(body, id) : recordOf(parseJson(body))
  const error = recordOf(message?.error)
  if (error) {
    const code = numberOf(error.code) ?? SERVER_ERROR
    throw new McpJsonRpcError(textOf(error.message) || `MCP ${method} failed (code ${code})`, code, status, error.data)
  }
  if (!ok) {
    throw new McpJsonRpcError(
      `MCP ${method} failed with HTTP ${status}${body && `: ${body.slice(0, 200)}`}`,
      SERVER_ERROR,
      status,
    )
  }
  if (isRecord(message?.result)) return message.result
  throw new McpJsonRpcError(
    `MCP ${method} returned malformed JSON-RPC result.`,
    MCP_EVENTS_ERROR.INTERNAL_ERROR,
    status,
  )
}

/** A header holds only visible ASCII. */
export function encodeMcpRoutingHeader(value: string): string {
  const isPlain = /^[\x21-\x7e]+$/.test(value) && !(value.startsWith('=?base64?') && value.endsWith('?='))
  return isPlain ? value : `=?base64?${Buffer.from(value).toString('base64')}?=`
}

function parseSseJsonRpc(body: string, id: number): Record<string, unknown> | undefined {
  const dataOf = (event: string) =>
    event.split(/\r?\n/).flatMap((line) => (line.startsWith('data:') ? line.slice(5) : []))
  const messages = body.split(/\r?\n\r?\n/).map((event) => parseJson(dataOf(event).join('\n')))
  const answers = messages.filter(isRecord).filter((message) => 'result' in message || 'error' in message)
  return answers.find((answer) => answer.id === id) ?? answers.at(-1)
}
