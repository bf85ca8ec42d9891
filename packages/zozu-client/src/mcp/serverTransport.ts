import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { JSONRPCMessageSchema, RequestIdSchema } from '@modelcontextprotocol/sdk/types.js'
import { isRecord } from '@varlo/protocol/isRecord'
import { invalidParams } from '@varlo/protocol/mcp/events'
import { type Message, readMessages, writeMessage } from './jsonLines'

const WRONG_PARAMS = invalidParams('params must be a JSON object.')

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
    if (isRecord(params)) transport.onmessage?.(JSONRPCMessageSchema.parse(message))
    else if (id !== undefined) {
      transport.send({ jsonrpc: '2.0', id: RequestIdSchema.parse(id), error: WRONG_PARAMS }).catch(report)
    }
  }

  function report(error: Error): void {
    transport.onerror?.(error)
  }

  return transport
}
