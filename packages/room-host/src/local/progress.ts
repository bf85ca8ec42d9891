import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '@varlo/protocol/isRecord'
import { isRunning } from '@varlo/protocol/node/isRunning'
import { roomDataFolder } from './dataFolder'

const PROGRESS_FILE = 'room.progress'
const WRITE_EVERY_MS = 1000

/** How far the room's start has come in bringing its data up to date, from 0 to 1; nothing while it does no such thing. */
export function updateProgress(dataFolder = roomDataFolder()): number | undefined {
  try {
    const noted: unknown = JSON.parse(readFileSync(join(dataFolder, PROGRESS_FILE), 'utf8'))
    const { pid, share } = isRecord(noted) ? noted : {}
    return typeof pid === 'number' && typeof share === 'number' && isRunning(pid) ? share : undefined
  } catch {
    return undefined
  }
}

/** In a file, since a host that brings its data up to date answers nobody. */
export function notingProgress(dataFolder: string) {
  const path = join(dataFolder, PROGRESS_FILE)
  // Most updates are over before anybody wonders.
  let writtenAt = performance.now()
  return {
    note(share: number): void {
      if (performance.now() < writtenAt + WRITE_EVERY_MS) return
      writtenAt = performance.now()
      writeFileSync(path, JSON.stringify({ pid: process.pid, share }), { mode: 0o600 })
    },
    end: () => rmSync(path, { force: true }),
  }
}
