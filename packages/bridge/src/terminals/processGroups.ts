import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

const POLL_MS = 25
const PS_WAIT_MS = 500

/** That of a terminal's first process, and that of the job in its foreground: a shell gives each job its own. */
export function groupsOfTerminal(pid: number): number[] {
  return [...new Set([pid, foregroundGroup(pid)])].filter((group) => group > 1)
}

/** Settles as soon as the groups are empty. What is left of them at `deadline()` is killed. */
export async function endGroups(groups: number[], deadline: () => number): Promise<void> {
  let left = groups
  while (left.length > 0) {
    if (performance.now() >= deadline()) return left.forEach((group) => void signalGroup(group, 'SIGKILL'))
    await sleep(POLL_MS)
    // A group that has gone is never signalled again: its number may be given to another.
    left = left.filter((group) => signalGroup(group, 0))
  }
}

function foregroundGroup(pid: number): number {
  try {
    if (process.platform !== 'linux') {
      return Number(execFileSync('/bin/ps', ['-o', 'tpgid=', '-p', String(pid)], { timeout: PS_WAIT_MS }))
    }
    // The program's name stands in brackets, and may hold anything.
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
    return Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[5])
  } catch {
    return pid
  }
}

export function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-group, signal)
  } catch {
    return false
  }
}
