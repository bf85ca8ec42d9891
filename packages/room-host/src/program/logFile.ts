import { appendFileSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { LOG_FILE } from '../local/dataFolder'

const ROTATE_AT_BYTES = 5 * 1024 * 1024
const MAX_LINE_LENGTH = 8192

export function logTo(dataFolder: string): (line: string) => void {
  const path = join(dataFolder, LOG_FILE)
  return (line) => {
    try {
      if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > ROTATE_AT_BYTES) renameSync(path, `${path}.1`)
      appendFileSync(path, `${new Date().toISOString()} ${line.slice(0, MAX_LINE_LENGTH)}\n`, { mode: 0o600 })
    } catch {
      // A log that can't be written is no reason to stop the room.
    }
  }
}
