import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'

interface Listed {
  pid: number
  parent: number
}

/** A process and all that it started, as far as they are still its descendants. */
export function processTree(root: number): number[] {
  const all = listProcesses()
  const withDescendants = (pid: number): number[] => [
    pid,
    ...all.filter(({ parent }) => parent === pid).flatMap((child) => withDescendants(child.pid)),
  ]
  return withDescendants(root)
}

export function stillRunning(pids: number[]): number[] {
  const running = new Set(listProcesses().map(({ pid }) => pid))
  return pids.filter((pid) => running.has(pid))
}

export function processesNaming(text: string): number[] {
  return listProcesses().flatMap(({ pid }) => (commandLineOf(pid).includes(text) ? [pid] : []))
}

export function killAll(pids: number[]): void {
  for (const pid of pids) {
    try {
      process.kill(pid, 'SIGKILL')
    } catch {
      // It ended by itself meanwhile.
    }
  }
}

/** Leaves out zombies: in a container nobody may ever collect them. */
function listProcesses(): Listed[] {
  const rows = existsSync('/proc/self')
    ? readdirSync('/proc').flatMap((name) => (/^\d+$/.test(name) ? statRow(name) : []))
    : execFileSync('ps', ['-A', '-o', 'pid=,state=,ppid='], { encoding: 'utf8' }).trim().split('\n')
  return rows.flatMap((row) => {
    const [pid, state = 'Z', parent] = row.trim().split(/\s+/)
    return state.startsWith('Z') ? [] : [{ pid: Number(pid), parent: Number(parent) }]
  })
}

function statRow(pid: string): string[] {
  try {
    return [readFileSync(`/proc/${pid}/stat`, 'utf8').replace(/\(.*\)/s, '')]
  } catch {
    return []
  }
}

function commandLineOf(pid: number): string {
  try {
    if (existsSync('/proc/self')) return readFileSync(`/proc/${pid}/cmdline`, 'utf8')
    return execFileSync('ps', ['-o', 'args=', '-p', String(pid)], { encoding: 'utf8' })
  } catch {
    return ''
  }
}
