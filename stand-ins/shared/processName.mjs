import { writeFileSync } from 'node:fs'

/** `process.title` would also wipe the command line, whose flags `varlo join` reads. */
export function nameProcess(name) {
  if (process.platform === 'linux') writeFileSync('/proc/self/comm', name)
}
