import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { vi } from 'vitest'
import { PATH_WITH_STAND_INS, readLog, STAND_INS_BIN } from '../testing'

const PATIENCE = { timeout: 25_000, interval: 25 }

interface Output {
  code: number | null
  stdout: string
  stderr: string
}

export type ClaudeEntry = { sessionId: string; at: number } & (
  | { type: 'started'; pid: number }
  | { type: 'idle' | 'worked' | 'waiting' }
  | { type: 'prompt' | 'said'; text: string }
  | ({ type: 'hook'; event: string; command: string } & Output)
  | { type: 'heard'; how: 'context' | 'wake' | 'feedback'; event: string; text: string }
  | ({ type: 'ran'; command: string } & Output)
  | { type: 'asking'; command: string }
  | { type: 'decision'; command: string; behavior: 'allow' | 'deny' }
  | { type: 'turn'; hasFailed: boolean }
  | { type: 'ended'; code: number }
)

type EntryOf<Type> = ClaudeEntry & { type: Type }

/** Reads the file that `CLAUDE_STAND_IN_LOG` names, whoever started the session. */
export function claudeLog(path: string) {
  const all = <Type extends ClaudeEntry['type']>(type: Type) =>
    readLog<ClaudeEntry>(path).filter((entry): entry is EntryOf<Type> => entry.type === type)

  /** Waits for the entry of a type with this index among its kind. */
  const waitFor = <Type extends ClaudeEntry['type']>(type: Type, index = 0) =>
    vi.waitFor(() => {
      const entry = all(type)[index]
      if (!entry) throw new Error(`No "${type}" number ${index} in:\n${JSON.stringify(readLog(path), null, 1)}`)
      return entry
    }, PATIENCE)

  return { all, waitFor }
}

export type Claude = ReturnType<typeof startClaude>

/** A session outside any terminal, typed into through a pipe. */
export function startClaude({ cwd, env, args = [] }: { cwd: string; env?: NodeJS.ProcessEnv; args?: string[] }) {
  const folder = mkdtempSync(join(tmpdir(), 'claude-stand-in-'))
  const logFile = join(folder, 'log.jsonl')
  const log = claudeLog(logFile)
  const child = spawn(join(STAND_INS_BIN, 'claude'), args, {
    cwd,
    env: { PATH: PATH_WITH_STAND_INS, ...env, CLAUDE_STAND_IN_LOG: logFile },
    stdio: ['pipe', 'ignore', 'inherit'],
  })
  const exited = once(child, 'exit')
  const type = (line: string) => void child.stdin.write(`${line}\n`)

  return {
    ...log,
    type,
    /** Runs a shell command as a turn's one tool call, and gives what it printed. */
    run(command: string) {
      const index = log.all('ran').length
      type(`run ${command}`)
      return log.waitFor('ran', index)
    },
    /** With SIGKILL no SessionEnd hook runs. */
    async kill(signal: NodeJS.Signals = 'SIGTERM') {
      child.kill(signal)
      await exited
    },
    async close() {
      await this.kill()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
