import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Clock } from '../clock'
import { Functions } from '../functions/functions'
import { roomProgram } from '../local/launch'

/** Where the build puts the room's own functions. */
export function usualFunctionsFile(): string {
  return join(dirname(roomProgram()), 'functions.json')
}

export function loadFunctions(file: string, clock: Clock, log: (line: string) => void): Functions {
  return new Functions(JSON.parse(readFileSync(file, 'utf8')), clock, log, readIfPossible(`${file}.code`))
}

/** For a file that only saves time. */
function readIfPossible(path: string) {
  try {
    return readFileSync(path)
  } catch {
    return undefined
  }
}
