import { createHash } from 'node:crypto'
import { readSync, writeSync } from 'node:fs'
import type { LoopGuard } from '../engine/runner'

const NOTE_BYTES = 160
const BLANK = ' '.repeat(NOTE_BYTES)
// The call may have looped on data that has changed since.
const REFUSE_FOR_MS = 10 * 60_000

/**
 * Notes the running call where the supervisor can read it while this process hangs. Clients send an unanswered call
 * again as soon as the room is back, so the next host must know which one to refuse.
 */
export function noteCalls(descriptor: number, endlessCalls: string[]): LoopGuard {
  const note = (text: string) => {
    try {
      writeSync(descriptor, text, 0, 'latin1')
    } catch {
      // On a full disk the room does without.
    }
  }
  return {
    begin({ name, args }) {
      const digest = createHash('sha256').update(JSON.stringify(args)).digest('hex').slice(0, 16)
      const call = `${digest} ${name.replace(/[^!-~]/g, '?')}`.slice(0, NOTE_BYTES)
      if (endlessCalls.includes(call) && performance.now() < REFUSE_FOR_MS) {
        throw new Error('Function execution timed out: it never ended, and the room had to be restarted.')
      }
      note(call.padEnd(NOTE_BYTES))
    },
    end: () => note(BLANK),
  }
}

export function readNotedCall(descriptor: number): string {
  const bytes = Buffer.alloc(NOTE_BYTES)
  return bytes.toString('latin1', 0, readSync(descriptor, bytes, 0, NOTE_BYTES, 0)).trim()
}
