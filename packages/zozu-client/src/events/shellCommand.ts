import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { isRunning } from '@varlo/protocol/node/isRunning'
import { systemProgram } from '@varlo/protocol/node/systemProgram'
import type { Env } from '../home'
import { switchUnder, whenStopped } from './stopping'

const SIGKILL_GRACE_MS = 200
const LOOK_MS = 20
const CANCELLED_CODE = 130
const HAS_GROUPS = process.platform !== 'win32'

export interface ShellResult {
  exitCode: number
  durationMs: number
  stdout: string
  stderr: string
  cancelled?: true
}

/**
 * Runs a line of the person's own through the system's shell, with no limit on time or output. With `stop` it gets a
 * process group of its own, which is ended when that fires; without, an interrupt typed in the terminal reaches it too.
 */
export async function runShellCommand(
  command: string,
  env: Env,
  input: string,
  stop?: AbortSignal,
): Promise<ShellResult> {
  const startedAt = Date.now()
  const output = { stdout: '', stderr: '' }
  if (stop?.aborted) return { exitCode: CANCELLED_CODE, durationMs: 0, ...output, cancelled: true }
  const child = spawn(command, { shell: true, env, detached: HAS_GROUPS && stop !== undefined, windowsHide: true })
  for (const name of ['stdout', 'stderr'] as const) {
    child[name].setEncoding('utf8').on('data', (text) => {
      output[name] += text
    })
  }
  // A command need not read its input.
  child.stdin.on('error', () => {}).end(input)
  const running = switchUnder(stop)
  const closed = once(child, 'close')
  const ending = await Promise.race([closed, whenStopped(running.signal)]).finally(() => running.abort())
  if (ending) return { exitCode: ending[0] ?? 1, durationMs: Date.now() - startedAt, ...output }
  await endTree(child)
  return { exitCode: CANCELLED_CODE, durationMs: Date.now() - startedAt, ...output, cancelled: true }
}

async function endTree(child: ChildProcess): Promise<void> {
  const { pid } = child
  if (pid !== undefined && HAS_GROUPS) await endGroup(child, pid)
  else
    await new Promise((ended) =>
      execFile(systemProgram('taskkill.exe'), ['/pid', String(pid), '/t', '/f'], { windowsHide: true }, (error) =>
        ended(error && child.kill()),
      ),
    )
  // Whatever has left the group may still hold these open.
  for (const stream of child.stdio) stream?.destroy()
}

async function endGroup(child: ChildProcess, pid: number): Promise<void> {
  for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
    try {
      process.kill(-pid, signal)
    } catch {
      child.kill(signal)
    }
    const deadline = Date.now() + SIGKILL_GRACE_MS
    do await sleep(LOOK_MS)
    while (isRunning(-pid) && Date.now() < deadline)
    if (!isRunning(-pid)) return
  }
}
