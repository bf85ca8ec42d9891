// On macOS the library starts every program through a small executable of its own.
import { execFile } from 'node:child_process'
import { accessSync, chmodSync, constants, realpathSync } from 'node:fs'
import { createRequire } from 'node:module'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'

const SECOND_LOOK_MS = 250
const ORPHAN_LINE =
  /^\s*(\d+)\s+1\s+(\d+)\s+([A-Za-z]{3}\s+[A-Za-z]{3}\s+\d{1,2}\s+\d\d:\d\d:\d\d\s+\d{4})\s+spawn-helper\s+(\/.*)$/

let isHelperChecked = false

/** Installing without scripts can leave the helper without its execute bit. */
export function ensureSpawnHelper(): void {
  if (process.platform !== 'darwin' || isHelperChecked) return
  isHelperChecked = true
  try {
    makeExecutable(helperPath())
  } catch {
    // The spawn itself says what is wrong.
  }
}

/** Ends helpers that an earlier bridge left hanging, and gives their process ids. Never fails. */
export async function endOrphanedHelpers(): Promise<number[]> {
  const uid = process.getuid?.()
  if (process.platform !== 'darwin' || uid === undefined) return []
  try {
    const paths = new Set([realpathSync(helperPath())])
    const first = candidates(await listProcesses(uid), uid, paths)
    if (first.size === 0) return []
    // A sound helper becomes its program at once, so only one that is seen twice is stuck.
    await sleep(SECOND_LOOK_MS)
    const second = candidates(await listProcesses(uid), uid, paths)
    return [...first].filter(([pid, identity]) => second.get(pid) === identity && kill(pid)).map(([pid]) => pid)
  } catch {
    return []
  }
}

/** This user's parentless helpers of this install, each with a text that tells it from a later process of its id. */
export function candidates(listing: string, uid: number, helperPaths: Set<string>): Map<number, string> {
  const found = new Map<number, string>()
  for (const line of listing.split('\n')) {
    const [, pid, owner, startedAt, path = ''] = ORPHAN_LINE.exec(line) ?? []
    if (Number(pid) > 1 && Number(owner) === uid && helperPaths.has(path))
      found.set(Number(pid), `${startedAt}:${path}`)
  }
  return found
}

function helperPath(): string {
  const packed = createRequire(import.meta.url).resolve(`@lydell/node-pty-darwin-${process.arch}/spawn-helper`)
  return packed.replace('app.asar', 'app.asar.unpacked')
}

function makeExecutable(path: string): void {
  try {
    accessSync(path, constants.X_OK)
  } catch (error) {
    if (systemErrorCode(error) === 'EACCES') chmodSync(path, 0o755)
  }
}

async function listProcesses(uid: number): Promise<string> {
  const words = ['-xww', '-U', String(uid), '-o', 'pid=,ppid=,uid=,lstart=,ucomm=,comm=']
  const options = { env: { LC_ALL: 'C', TZ: 'UTC' }, timeout: 2000, maxBuffer: 4 * 1024 * 1024 }
  return (await promisify(execFile)('/bin/ps', words, options)).stdout
}

function kill(pid: number): boolean {
  try {
    return process.kill(pid, 'SIGKILL')
  } catch {
    return false
  }
}
