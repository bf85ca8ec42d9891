import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRunning } from '@varlo/protocol/node/isRunning'

// Any account on a Windows computer can take a pipe's name that is free, and would then be told our secrets. So every
// program that listens makes up a name of its own, and notes it in its data, which only this user can read.

const NOTE = /^(\d+) (\\\\\.\\pipe\\varlo-(?:bridge|app)-[0-9a-f]{32})$/

export function newPipe(listener: 'bridge' | 'app' = 'bridge'): string {
  return `\\\\.\\pipe\\varlo-${listener}-${randomBytes(16).toString('hex')}`
}

export function pipeNoteFile(home: string): string {
  return join(home, 'bridge.pipe')
}

export function pipeNote(pipe: string): string {
  return `${process.pid} ${pipe}`
}

/** Nothing when its listener has died: by now the name may be somebody else's. */
export function notedPipe(noteFile: string): string | undefined {
  try {
    const [, pid, pipe] = NOTE.exec(readFileSync(noteFile, 'utf8')) ?? []
    return isRunning(Number(pid)) ? pipe : undefined
  } catch {
    return undefined
  }
}
