import type { Readable, Writable } from 'node:stream'
import { isRecord } from '@varlo/protocol/isRecord'
import { jsonLine } from '@varlo/protocol/json'
import { messageOf } from '@varlo/protocol/messageOf'

export type Message = Record<string, unknown>

/** A line that is no message, or that `onMessage` fails on, is reported, and reading goes on. */
export function readMessages(stream: Readable, onMessage: (message: Message) => void, onError: (error: Error) => void) {
  let unfinished = ''
  stream.setEncoding('utf8').on('data', (text: string) => {
    const lines = text.split('\n')
    lines[0] = unfinished + lines[0]
    unfinished = lines.pop() ?? ''
    for (const line of lines.filter((line) => line.trim())) {
      try {
        const message: unknown = JSON.parse(line)
        if (!isRecord(message)) throw new Error('A line of the MCP transport is no message object.')
        onMessage(message)
      } catch (error) {
        onError(error instanceof Error ? error : new Error(messageOf(error)))
      }
    }
  })
}

/** Settles once the message has been written. */
export function writeMessage(stream: Writable | undefined, message: object): Promise<void> {
  return new Promise((resolve, reject) => {
    if (!stream?.writable) return reject(new Error('stdio MCP transport is closed'))
    stream.write(jsonLine(message), (error) => (error ? reject(error) : resolve()))
  })
}
