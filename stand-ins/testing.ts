import { existsSync, readFileSync } from 'node:fs'
import { delimiter } from 'node:path'
import { fileURLToPath } from 'node:url'

export const STAND_INS_BIN = fileURLToPath(new URL('./bin', import.meta.url))

/** A search path on which the stand-ins come before any real tool. */
export const PATH_WITH_STAND_INS = `${STAND_INS_BIN}${delimiter}${process.env.PATH}`

/** The entries that a stand-in has written to its log so far. */
export function readLog<Entry>(path: string): Entry[] {
  if (!existsSync(path)) return []
  // What follows the last line break is still being written.
  const lines = readFileSync(path, 'utf8').split('\n').slice(0, -1)
  return lines.map((line) => JSON.parse(line))
}
