import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { onTestFinished, vi } from 'vitest'

const STAND_INS_BIN = fileURLToPath(new URL('./bin', import.meta.url))

/** A search path on which the stand-ins come before any real tool. */
export const PATH_WITH_STAND_INS = `${STAND_INS_BIN}${delimiter}${process.env.PATH}`

const PATIENCE = { timeout: 25_000, interval: 25 }

export interface Output {
  code: number | null
  stdout: string
  stderr: string
}

export interface StartOptions {
  cwd: string
  env?: NodeJS.ProcessEnv
  args?: string[]
}

/** The entries that a stand-in has written to its log so far. */
export function readLog<Entry>(path: string): Entry[] {
  if (!existsSync(path)) return []
  // What follows the last line break is still being written.
  const lines = readFileSync(path, 'utf8').split('\n').slice(0, -1)
  return lines.map((line) => JSON.parse(line))
}

export function standInLog<Entry extends { type: string }>(path: string) {
  const all = <Type extends Entry['type']>(type: Type) =>
    readLog<Entry>(path).filter((entry): entry is Entry & { type: Type } => entry.type === type)

  /** Waits for the entry of a type with this index among its kind. */
  const waitFor = <Type extends Entry['type']>(type: Type, index = 0) =>
    vi.waitFor(() => {
      const entry = all(type)[index]
      if (!entry) throw new Error(`No "${type}" number ${index} in:\n${JSON.stringify(readLog(path), null, 1)}`)
      return entry
    }, PATIENCE)

  return { all, waitFor }
}

/** A session outside any terminal, typed into through a pipe. It ends with the test. */
export function startStandIn<Entry extends { type: string }>(name: string, { cwd, env, args = [] }: StartOptions) {
  const logFile = join(temporaryFolder(), 'log.jsonl')
  const child = spawn(join(STAND_INS_BIN, name), args, {
    cwd,
    env: { PATH: PATH_WITH_STAND_INS, ...env, [`${name.toUpperCase()}_STAND_IN_LOG`]: logFile },
    stdio: ['pipe', 'ignore', 'inherit'],
  })
  const exited = once(child, 'exit')
  const type = (line: string) => void child.stdin.write(`${line}\n`)
  const commands = standInLog<{ type: 'ran' } & Output>(logFile)

  /** With SIGKILL it gets no chance to tidy up. */
  async function kill(signal: NodeJS.Signals = 'SIGTERM') {
    child.kill(signal)
    await exited
  }
  onTestFinished(() => kill())

  /** Runs a shell command as a turn's one tool call, and gives what it printed. */
  function run(command: string): Promise<Output> {
    const index = commands.all('ran').length
    type(`run ${command}`)
    return commands.waitFor('ran', index)
  }

  return { ...standInLog<Entry>(logFile), type, run, kill, close: () => kill() }
}
