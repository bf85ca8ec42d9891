import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { JSONRPCMessageSchema } from '@modelcontextprotocol/sdk/types.js'
import { isRecord } from '@varlo/protocol/isRecord'
import { invalidParams } from '@varlo/protocol/mcp/events'
import { type Message, readMessages, writeMessage } from './jsonLines'

/**
 * Standard input and output. The SDK's own transport goes on after its input has ended, and calls a message sent
 * before it is written: the channel would then acknowledge messages that never reached the session.
 */
export function standardTransport(): Transport {
  const transport: Transport = {
    async start() {
      readMessages(process.stdin, receive, report)
      process.stdin.on('error', report).once('close', () => transport.onclose?.())
    },
    send: (message) => writeMessage(process.stdout, message),
    close: async () => void process.stdin.destroy(),
  }

  function receive(message: Message): void {
    const { id, params = {} } = message
    if (isRecord(params)) return transport.onmessage?.(JSONRPCMessageSchema.parse(message))
    const refusal = { jsonrpc: '2.0', id, error: invalidParams('params must be a JSON object.') }
    if (id !== undefined) writeMessage(process.stdout, refusal).catch(report)
  }

  function report(error: Error): void {
    transport.onerror?.(error)
  }

  return transport
}
