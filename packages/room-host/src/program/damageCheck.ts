import { dirname, join } from 'node:path'
import { forkHidden } from '@varlo/protocol/node/forkHidden'
import { roomProgram } from '../local/launch'

export const EXIT_DAMAGED = 9

/** Reads the whole database in a process of its own, so that the room goes on. Nothing may write into it meanwhile. */
export function findsDamage(path: string, end: AbortSignal): Promise<boolean> {
  return new Promise((resolve) => {
    const check = forkHidden(join(dirname(roomProgram()), 'check.js'), [path], { stdio: 'ignore', signal: end })
    check.once('error', () => resolve(false)).once('exit', (code) => resolve(code === EXIT_DAMAGED))
  })
}
