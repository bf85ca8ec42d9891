// Small choices in the data folder. They are saved without waiting for a turn, so a quit can't come between.
import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'

/** Nothing when there is no file, and null when it can't be read: that one may hold a choice, which no default may undo. */
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    return systemErrorCode(error) === 'ENOENT' ? undefined : null
  }
}

/** Never in place: after a crash, half a file would read as no choice made, and the default would come back. */
export function saveJson(file: string, value: object, ending = ''): void {
  writeFileSync(`${file}.tmp`, JSON.stringify(value) + ending, { flush: true })
  renameSync(`${file}.tmp`, file)
}
