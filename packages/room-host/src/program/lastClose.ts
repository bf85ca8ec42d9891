import { rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readIfThere } from '@varlo/protocol/node/readIfThere'

const DAMAGED = 'damaged'

/** How the last host left the database, in a file beside it. A database that was copied or not closed is `unknown`. */
export async function lastClose(path: string): Promise<'sound' | 'damaged' | 'unknown'> {
  const now = stateOf(path)
  const noted = await readIfThere(noteFor(path))
  if (noted === DAMAGED) return 'damaged'
  return now === undefined || noted === now ? 'sound' : 'unknown'
}

export function noteClose(path: string, how: 'sound' | 'damaged'): void {
  writeFileSync(noteFor(path), how === 'damaged' ? DAMAGED : (stateOf(path) ?? ''), { mode: 0o600 })
}

export function forgetClose(path: string): void {
  rmSync(noteFor(path), { force: true })
}

function noteFor(path: string): string {
  return join(dirname(path), 'room.closed')
}

/** Nothing for a database that doesn't exist yet. */
function stateOf(path: string): string | undefined {
  const file = statSync(path, { throwIfNoEntry: false })
  return file && `${file.ino} ${file.size} ${file.mtimeMs}`
}
