import { createHash, randomUUID } from 'node:crypto'
import { mkdir, open, readFile, stat, unlink, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { retryDelay } from '../retryDelay'
import { isRunning } from './isRunning'
import { systemErrorCode } from './systemErrorCode'
import { isBusy, retryWhileBusy } from './whileBusy'

// Below the 10 seconds that Claude Code gives a SessionEnd hook, which may have to wait for a lock.
export const LOCK_WAIT_MS = 8000
const STALE_MS = 30_000
const FIRST_PAUSE_MS = 5
const LONGEST_PAUSE_MS = 200
const EXCLUSIVELY = { flag: 'wx', mode: 0o600 }

interface LockTimes {
  staleMs?: number
  waitMs?: number
}

interface LockView {
  ageMs: number
  holder: string
  /** Two views with the same identity describe the same lock file. */
  identity: string
}

/** Runs `work` while no other process holds this path's lock. Taking the same lock again inside would wait for itself. */
export async function withFileLock<T>(path: string, work: () => Promise<T>, times: LockTimes = {}): Promise<T> {
  const lock = `${path}.varlo-lock`
  const holder = `${process.pid} ${randomUUID()}`
  if (!(await takeLock(lock, holder, times)))
    throw new Error(`${path} stayed locked by another varlo process (${lock}).`)
  try {
    return await work()
  } finally {
    // After a takeover the file is somebody else's.
    if ((await readHolder(lock)) === holder) await remove(lock)
  }
}

/** Every process takes a set of locks in the same order, so two never wait on each other. */
export function withFileLocks<T>(paths: string[], work: () => Promise<T>): Promise<T> {
  const [first, ...rest] = [...new Set(paths)].sort()
  return first === undefined ? work() : withFileLock(first, () => withFileLocks(rest, work))
}

async function takeLock(lock: string, holder: string, { staleMs = STALE_MS, waitMs = LOCK_WAIT_MS }: LockTimes) {
  const deadline = Date.now() + waitMs
  for (let tries = 0; ; tries++) {
    try {
      await createLock(lock, holder)
      return true
    } catch (error) {
      // Also when the last holder has just taken the empty folder away.
      if (systemErrorCode(error) === 'ENOENT') await mkdir(dirname(lock), { recursive: true })
      else if (systemErrorCode(error) === 'EEXIST') {
        const seen = await lookAt(lock)
        if (!seen || (isAbandoned(seen, staleMs) && (await takeOver(lock, seen, staleMs)))) continue
        if (Date.now() >= deadline) return false
      } else if (!isBusy(error) || Date.now() >= deadline) throw error
    }
    await sleep(retryDelay(tries, FIRST_PAUSE_MS, LONGEST_PAUSE_MS))
  }
}

/** On a full disk it can be created but not written, and would then hold everyone up. */
async function createLock(lock: string, holder: string): Promise<void> {
  const file = await open(lock, EXCLUSIVELY.flag, EXCLUSIVELY.mode)
  let isWritten = false
  try {
    await file.writeFile(holder)
    isWritten = true
  } finally {
    await file.close()
    if (!isWritten) await remove(lock)
  }
}

async function lookAt(lock: string): Promise<LockView | undefined> {
  const facts = await stat(lock).catch(() => undefined)
  if (!facts) return undefined
  const holder = await readHolder(lock)
  return { ageMs: Date.now() - facts.mtimeMs, holder, identity: `${facts.ino} ${facts.mtimeMs} ${holder}` }
}

function readHolder(lock: string): Promise<string> {
  return readFile(lock, 'utf8').catch(() => '')
}

/** A lock that names no process (its maker may not have written into it yet) is judged by its age alone. */
function isAbandoned({ ageMs, holder }: LockView, staleMs: number): boolean {
  const pid = Number(holder.split(' ')[0])
  return ageMs > staleMs || (Number.isInteger(pid) && pid > 0 && !isRunning(pid))
}

/**
 * Of all who found the same abandoned lock, only the marker's maker removes it: another could
 * otherwise remove the fresh lock that has just taken its place.
 */
async function takeOver(lock: string, seen: LockView, staleMs: number): Promise<boolean> {
  const marker = `${lock}.${createHash('sha256').update(seen.identity).digest('hex').slice(0, 16)}.takeover`
  try {
    await writeFile(marker, '', EXCLUSIVELY)
  } catch (error) {
    if (isBusy(error)) return false
    if (systemErrorCode(error) !== 'EEXIST') throw error
    if (((await lookAt(marker))?.ageMs ?? 0) > staleMs) await remove(marker)
    return false
  }
  if ((await lookAt(lock))?.identity === seen.identity) await remove(lock)
  await remove(marker)
  return true
}

function remove(path: string): Promise<void> {
  return retryWhileBusy(() => unlink(path)).catch(() => {})
}
