import { readSync } from 'node:fs'
import { StringDecoder } from 'node:string_decoder'

const READ_BYTES = 64 * 1024
const FIRST_INPUT_MS = 1000

/**
 * All of standard input; reading stops once it has more than `maxLength` characters. It avoids `process.stdin` where it
 * can: making that stream takes longer than all else that a hook does.
 */
export async function readStandardInput(maxLength = Infinity): Promise<string> {
  const decoder = new StringDecoder('utf8')
  let text = ''
  for await (const chunk of inputChunks()) {
    text += decoder.write(chunk)
    if (text.length > maxLength) break
  }
  return text + decoder.end()
}

/** The text of a message that has no other. Some programs that run an agent's commands never close this input. */
export function readTextInput(): Promise<string> {
  const { stdin } = process
  const tooLate = setTimeout(() => {
    process.stderr.write('No text was given, so this waits for it on standard input.\n')
  }, FIRST_INPUT_MS)
  let text = ''
  stdin.setEncoding('utf8').on('data', (chunk) => {
    clearTimeout(tooLate)
    text += chunk
  })
  return new Promise((resolve) => {
    for (const event of ['end', 'close', 'error']) {
      stdin.once(event, () => {
        clearTimeout(tooLate)
        resolve(text)
      })
    }
  })
}

async function* inputChunks(): AsyncGenerator<Buffer> {
  try {
    const space = Buffer.allocUnsafe(READ_BYTES)
    for (let size = readSync(0, space); size > 0; size = readSync(0, space)) yield space.subarray(0, size)
  } catch {
    // Input that doesn't block has nothing yet, and only the stream can wait for it.
    yield* process.stdin
  }
}
