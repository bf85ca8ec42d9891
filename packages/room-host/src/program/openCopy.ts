import { dirname, join } from 'node:path'
import { forkHidden } from '@varlo/protocol/node/forkHidden'
import { roomProgram } from '../local/launch'
import { RoomError, type RoomErrorCode } from '../RoomError'

export interface CopyToOpen {
  folder: string
  functionsFile?: string
}

export type CopyAnswer = { lostFiles: string[] } | { code: RoomErrorCode; message: string }

/**
 * Reads a copied room to the end and brings it up to date, as a host would at its start. Answers the stored files that
 * the copy has lost.
 */
export function openCopy(copy: CopyToOpen): Promise<string[]> {
  // A process of its own, because the binding may keep a closed database open for a minute, and no host can start on it
  // meanwhile.
  const reader = forkHidden(join(dirname(roomProgram()), 'copy.js'), [JSON.stringify(copy)], {})
  process.once('exit', () => reader.kill())
  return new Promise((resolve, reject) => {
    let answer: CopyAnswer = { code: 'not_started', message: `Reading ${copy.folder} was cut off: try again.` }
    reader.on('message', (message: CopyAnswer) => {
      answer = message
    })
    reader.once('error', reject).once('close', () => {
      if ('lostFiles' in answer) resolve(answer.lostFiles)
      else reject(new RoomError(answer.code, answer.message))
    })
  })
}
