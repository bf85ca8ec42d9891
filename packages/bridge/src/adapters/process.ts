import type { ChildProcess } from 'node:child_process'
import { type Environment, resolveExecutable, spawnExecutable } from '../platform'
import type { AdapterContext, AdapterHandle } from './types'

const LINE_LENGTH_MAX = 1024 * 1024
const JSON_TIMEOUT_MS = 10_000
const JSON_BYTES_MAX = 4 * 1024 * 1024

type ToolPlace = { cwd?: string; env?: Environment }
type LineListeners = { onLine(line: string): void; onLost(): void }

export function available(executable: string): boolean {
  return resolveExecutable(executable) !== undefined
}

export function cannotFollow({ report }: AdapterContext): AdapterHandle {
  report({ state: 'unknown' })
  return { close() {} }
}

/** Follows a tool's lines. `onLost` hears of a failed start, an exit, and each line that made `onLine` throw. */
export function lines(
  executable: string,
  args: string[],
  { cwd, env }: ToolPlace,
  { onLine, onLost }: LineListeners,
): AdapterHandle {
  let isClosed = false
  let child: ChildProcess | undefined
  const lose = () => isClosed || onLost()
  const take = (line: string) => {
    try {
      if (!isClosed) onLine(line)
    } catch {
      lose()
    }
  }
  try {
    // Its input stays open: tmux's control client ends with it.
    child = spawnExecutable(executable, args, { cwd, env, stdio: ['pipe', 'pipe', 'ignore'] })
    // A failed start is followed by a close, so that one tells of both.
    child.on('error', () => {}).on('close', lose)
    child.stdout?.setEncoding('utf8').on('data', lineSplitter(take))
  } catch {
    lose()
  }
  return {
    close() {
      isClosed = true
      child?.stdout?.destroy()
      child?.kill()
    },
  }
}

/** Runs a tool once, within bounds, and gives the JSON value that it printed. */
export async function jsonCommand(executable: string, args: string[], { cwd, env }: ToolPlace = {}): Promise<unknown> {
  const child = spawnExecutable(executable, args, { cwd, env, stdio: ['ignore', 'pipe', 'ignore'] })
  const chunks: Buffer[] = []
  let bytes = 0
  let timer: NodeJS.Timeout | undefined
  await new Promise<void>((resolve, reject) => {
    const fail = (words: string) => reject(new Error(`${executable} ${words}`))
    timer = setTimeout(fail, JSON_TIMEOUT_MS, 'timed out')
    child.stdout?.on('data', (chunk: Buffer) => {
      bytes += chunk.length
      if (bytes > JSON_BYTES_MAX) fail('wrote too much output')
      else chunks.push(chunk)
    })
    child.on('error', reject)
    child.on('close', (code, signal) => (code === 0 ? resolve() : fail(`exited with ${code ?? signal}`)))
  }).finally(() => {
    clearTimeout(timer)
    child.stdout?.destroy()
    child.kill()
  })
  return JSON.parse(Buffer.concat(chunks).toString())
}

/** Holds only the line being read, and not even that once it is too long. */
function lineSplitter(onLine: (line: string) => void): (text: string) => void {
  let unfinished: string | undefined = ''
  const extend = (piece: string) => {
    unfinished =
      unfinished !== undefined && unfinished.length + piece.length < LINE_LENGTH_MAX ? unfinished + piece : undefined
  }
  return (text) => {
    const pieces = text.split('\n')
    const rest = pieces.pop() ?? ''
    for (const piece of pieces) {
      extend(piece)
      if (unfinished !== undefined) onLine(unfinished.replace(/\r$/, ''))
      unfinished = ''
    }
    extend(rest)
  }
}
