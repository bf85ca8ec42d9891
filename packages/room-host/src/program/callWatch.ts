import { hash } from 'node:crypto'
import { dirname, join } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { LoopGuard } from '../engine/runner'
import { roomProgram } from '../local/launch'
import { BEAT_MS, NOTE_BYTES } from './hostMessages'
import { CALL, TURNS, type WatchedMemory } from './watchedMemory'

// The call may have looped on data that has changed since.
const REFUSE_FOR_MS = 10 * 60_000

/**
 * Starts the thread that ends this process when a function never does. Clients send an unanswered call again as soon
 * as the room is back, so the next host is told which ones to refuse.
 */
export function watchCalls(endlessCalls: string[]): LoopGuard {
  const counts = new Int32Array(new SharedArrayBuffer(8))
  const note = new Uint8Array(new SharedArrayBuffer(NOTE_BYTES))
  const workerData: WatchedMemory = { counts, note }
  new Worker(join(dirname(roomProgram()), 'watch.js'), { workerData }).unref()
  setInterval(() => Atomics.add(counts, TURNS, 1), BEAT_MS).unref()
  const text = Buffer.from(note.buffer)
  let callCount = 0
  return {
    begin({ name, args, identity }) {
      // With the caller, since only the one whose call hung may be refused it.
      const digest = hash('sha256', identity + JSON.stringify(args)).slice(0, 16)
      const call = `${digest} ${name.replace(/[^!-~]/g, '?')}`.slice(0, NOTE_BYTES)
      if (endlessCalls.includes(call) && performance.now() < REFUSE_FOR_MS) {
        throw new Error('Function execution timed out: it never ended, and the room had to be restarted.')
      }
      text.write(call.padEnd(NOTE_BYTES), 'latin1')
      callCount = (callCount % 0x7fff_ffff) + 1
      Atomics.store(counts, CALL, callCount)
    },
    end: () => void Atomics.store(counts, CALL, 0),
  }
}
