// Small choices in the data folder. They are saved without waiting for a turn, so a quit can't come between.
import { readFileSync, renameSync, writeFileSync } from 'node:fs'

/** Nothing when the file is missing, or holds anything but JSON. */
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return undefined
  }
}

/** Never in place: after a crash, half a file would read as no choice made, and the default would come back. */
export function saveJson(file: string, value: object, ending = ''): void {
  writeFileSync(`${file}.tmp`, JSON.stringify(value) + ending, { flush: true })
  renameSync(`${file}.tmp`, file)
}
