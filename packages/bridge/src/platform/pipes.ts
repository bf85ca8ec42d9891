import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRunning } from '@varlo/protocol/node/isRunning'

// Any account on a Windows computer can take a pipe's name that is free, and would then be told our secrets. So every
// bridge makes up a name of its own, and notes it in its home, which only this user can read.

const NOTE = /^(\d+) (\\\\\.\\pipe\\varlo-bridge-[0-9a-f]{32})$/

export function newPipe(): string {
  return `\\\\.\\pipe\\varlo-bridge-${randomBytes(16).toString('hex')}`
}

export function pipeNoteFile(home: string): string {
  return join(home, 'bridge.pipe')
}

export function pipeNote(pipe: string): string {
  return `${process.pid} ${pipe}`
}

/** Nothing when its bridge has died: by now the name may be somebody else's. */
export function notedPipe(home: string): string | undefined {
  try {
    const [, pid, pipe] = NOTE.exec(readFileSync(pipeNoteFile(home), 'utf8')) ?? []
    return isRunning(Number(pid)) ? pipe : undefined
  } catch {
    return undefined
  }
}
