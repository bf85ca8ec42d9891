import type { ChildProcess } from 'node:child_process'
import { type Environment, resolveExecutable, spawnExecutable } from '../platform'
import { runTool } from '../platform/runTool'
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
  const outcome = await runTool(executable, args, { cwd, env, timeoutMs: JSON_TIMEOUT_MS, maxBytes: JSON_BYTES_MAX })
  if (outcome.end !== 'exited') {
    throw new Error(`${executable} ${outcome.end === 'timed_out' ? 'timed out' : 'wrote too much output'}`)
  }
  if (outcome.code !== 0) throw new Error(`${executable} exited with ${outcome.code ?? outcome.signal}`)
  return JSON.parse(outcome.stdout)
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
