import { writeSync } from 'node:fs'
import { workerData } from 'node:worker_threads'
import { BEAT_MS, NOTE_DESCRIPTOR } from './hostMessages'
import { CALL, TURNS, type WatchedMemory } from './watchedMemory'

const MAX_CALL_MS = 4000
const MAX_TURN_MS = 15_000
const CLOSE_WAIT_MS = 3000

const { counts, note }: WatchedMemory = workerData
const supervisor = process.ppid
const timeInCall = timeWithoutChange(CALL)
const timeInTurn = timeWithoutChange(TURNS)

setInterval(() => {
  if (process.ppid !== supervisor) setTimeout(end, CLOSE_WAIT_MS)
  const isEndless = timeInCall() > MAX_CALL_MS
  if (isEndless) writeSync(NOTE_DESCRIPTOR, note, 0, note.length, 0)
  if (isEndless || timeInTurn() > MAX_TURN_MS) end()
}, BEAT_MS)

/** The processor time spent since that count changed. Waiting for a disk is none, and neither is a busy computer. */
function timeWithoutChange(place: number): () => number {
  let last = 0
  let start = process.cpuUsage()
  return () => {
    const count = Atomics.load(counts, place)
    if (count !== last || count === 0) start = process.cpuUsage()
    last = count
    const { user, system } = process.cpuUsage(start)
    return (user + system) / 1000
  }
}

/** A host that hangs notices nothing, and would keep the database's lock from every room after it. */
function end(): void {
  process.kill(process.pid, 'SIGKILL')
}
