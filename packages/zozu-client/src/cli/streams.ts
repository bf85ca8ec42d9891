import { readSync } from 'node:fs'
import { onClosedOutput } from '@varlo/protocol/closedOutput'

export interface Streams {
  /** Writers resolve once the stream has taken the text. */
  out(text: string): Promise<void>
  err(text: string): Promise<void>
  /** All of standard input. */
  stdin(): Promise<string>
}

const READ_BYTES = 64 * 1024

// Node makes each of the three streams when it is first touched, which takes longer than all else that a hook does.
export const processStreams: Streams = {
  out: (text) => written(process.stdout, text),
  err: (text) => written(process.stderr, text),
  stdin: readStdin,
}

let isGuarded = false

/** When the reader has gone the guard ends the process, so whoever waited for the write must not go on. */
function written(stream: NodeJS.WriteStream, text: string): Promise<void> {
  if (!isGuarded) onClosedOutput(() => process.exit())
  isGuarded = true
  return new Promise((resolve) => stream.write(text, (error) => error || resolve()))
}

async function readStdin(): Promise<string> {
  const chunks: Uint8Array[] = []
  try {
    const space = Buffer.allocUnsafe(READ_BYTES)
    for (let size = readSync(0, space); size > 0; size = readSync(0, space))
      chunks.push(Buffer.from(space.subarray(0, size)))
  } catch {
    // Input that doesn't block has nothing yet, and only the stream can wait for it.
    for await (const chunk of process.stdin) chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}
