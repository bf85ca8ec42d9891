import { writeSync } from 'node:fs'
import { messageOf } from '@varlo/protocol/messageOf'
import { onClosedOutput } from '@varlo/protocol/node/closedOutput'
import { readStandardInput } from '@varlo/protocol/node/standardInput'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'

const NO_ROOM_LEFT = ['ENOSPC', 'EDQUOT', 'EFBIG']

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

/** A reader that has gone has had enough. A full disk has not got what was asked for. */
function endProcess(error: unknown): void {
  if (!NO_ROOM_LEFT.includes(systemErrorCode(error) ?? '')) process.exit()
  try {
    writeSync(2, `error: ${messageOf(error)}\n`)
  } finally {
    process.exit(1)
  }
}

/** When the reader has gone the guard ends the process, so whoever waited for the write must not go on. */
function written(stream: NodeJS.WriteStream, text: string): Promise<void> {
  if (!isGuarded) onClosedOutput(endProcess)
  isGuarded = true
  return new Promise((resolve) => stream.write(text, (error) => error || resolve()))
}
