import { rm } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { retryDelay } from '../retryDelay'
import { systemErrorCode } from './systemErrorCode'

const RENAME_TRIES_MS = 3000
const FIRST_PAUSE_MS = 5
const LONGEST_PAUSE_MS = 100
const BUSY_CODES = new Set<unknown>(['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY'])

/** Windows neither renames over nor removes a file while another process holds it open. */
export function isBusy(error: unknown): boolean {
  return process.platform === 'win32' && BUSY_CODES.has(systemErrorCode(error))
}

export function removeFolder(path: string): Promise<void> {
  return retryWhileBusy(() => rm(path, { recursive: true, force: true }))
}

export async function retryWhileBusy(operation: () => Promise<void>): Promise<void> {
  const deadline = Date.now() + RENAME_TRIES_MS
  for (let tries = 0; ; tries++) {
    try {
      return await operation()
    } catch (error) {
      if (!isBusy(error) || Date.now() >= deadline) throw error
    }
    await sleep(retryDelay(tries, FIRST_PAUSE_MS, LONGEST_PAUSE_MS))
  }
}
