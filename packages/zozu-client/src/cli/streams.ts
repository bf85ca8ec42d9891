import { onClosedOutput } from '@varlo/protocol/closedOutput'
import { readStandardInput } from '@varlo/protocol/node/standardInput'

export interface Streams {
  /** Writers resolve once the stream has taken the text. */
  out(text: string): Promise<void>
  err(text: string): Promise<void>
  /** All of standard input. */
  stdin(): Promise<string>
}

// Node makes each of the three streams when it is first touched, which takes longer than all else that a hook does.
export const processStreams: Streams = {
  out: (text) => written(process.stdout, text),
  err: (text) => written(process.stderr, text),
  stdin: readStandardInput,
}

let isGuarded = false

/** When the reader has gone the guard ends the process, so whoever waited for the write must not go on. */
function written(stream: NodeJS.WriteStream, text: string): Promise<void> {
  if (!isGuarded) onClosedOutput(() => process.exit())
  isGuarded = true
  return new Promise((resolve) => stream.write(text, (error) => error || resolve()))
}
