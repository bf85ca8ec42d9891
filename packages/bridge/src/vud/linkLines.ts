import type { Socket } from 'node:net'
import { StringDecoder } from 'node:string_decoder'
import { fieldsOf } from '@varlo/protocol/foreignValues'
import { parseJson } from '@varlo/protocol/json'

const LINE_LENGTH_MAX = 8 * 1024 * 1024

export type ToHost = { type: 'stream'; on: boolean } | { type: 'input'; data: string } | { type: 'kill' }

/** Both ends of a tab's link speak JSON lines. What can't be read is skipped, and an endless line cuts the link. */
export function readLines(socket: Socket, onMessage: (message: Record<string, unknown>) => void, readAlready?: Buffer) {
  const decoder = new StringDecoder()
  let unfinished = ''
  const take = (chunk: Buffer) => {
    const [end = '', ...later] = decoder.write(chunk).split('\n')
    unfinished += end
    for (const next of later) {
      onMessage(fieldsOf(parseJson(unfinished)))
      unfinished = next
    }
    if (unfinished.length > LINE_LENGTH_MAX) socket.destroy()
  }
  if (readAlready) take(readAlready)
  socket.on('data', take).resume()
}

/** False when the other end is behind with its reading. */
export function writeLine(socket: Socket, message: object): boolean {
  return !socket.writable || socket.write(`${JSON.stringify(message)}\n`)
}
