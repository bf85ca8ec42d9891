// Before the library closes a console on Windows, it ends the processes that a small program of its own finds there.
import type { ChildProcess } from 'node:child_process'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { isRecord } from '@varlo/protocol/isRecord'
import { forkHidden } from '@varlo/protocol/node/forkHidden'

const CONSOLE_LIST_TIMEOUT_MS = 5000

/** When that program says nothing, the library ends the shell's old process id, which may be another's by then. */
export function fixWindowsKill(): void {
  try {
    const load = createRequire(import.meta.url)
    const folder = dirname(load.resolve('@lydell/node-pty'))
    const agent = load(join(folder, 'windowsPtyAgent.js')).WindowsPtyAgent.prototype
    if (typeof agent._getConsoleProcessList !== 'function') return
    const startListing = (args: string[]) =>
      forkHidden(join(folder, 'conpty_console_list_agent.js'), args, { silent: true })
    agent._getConsoleProcessList = function (this: { innerPid: number }) {
      return listConsoleProcesses(this.innerPid, startListing)
    }
  } catch {
    // The library's own listing stays.
  }
}

/** Never fails, and names no process when in doubt. */
export function listConsoleProcesses(
  shellPid: number,
  startListing: (args: string[]) => ChildProcess,
  timeoutMs = CONSOLE_LIST_TIMEOUT_MS,
): Promise<number[]> {
  if (!isPid(shellPid)) return Promise.resolve([])
  let timer: NodeJS.Timeout | undefined
  return new Promise<unknown>((resolve, reject) => {
    const listing = startListing([String(shellPid)])
    listing.on('message', resolve).on('close', reject).on('error', reject)
    timer = setTimeout(() => resolve(listing.kill()), timeoutMs).unref()
  })
    .then(pidsIn, () => [])
    .finally(() => clearTimeout(timer))
}

function pidsIn(message: unknown): number[] {
  return isRecord(message) && Array.isArray(message.consoleProcessList) ? message.consoleProcessList.filter(isPid) : []
}

function isPid(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value > 0
}
