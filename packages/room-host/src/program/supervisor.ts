import { type ChildProcess, fork } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { closeSync, existsSync, mkdirSync, openSync, readSync, unlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { LocalRoom } from '../local/dataFolder'
import { roomProgram } from '../local/launch'
import { asRoomError, RoomError } from '../RoomError'
import { BEAT_MS, DATABASE_FILE, type HostMessage, type HostOptions, NOTE_BYTES } from './hostMessages'
import { logTo } from './logFile'

const STOP_WAIT_MS = 5000
const MAX_CRASHES_A_MINUTE = 10

interface HostEnd {
  wasReady: boolean
  failure?: RoomError
  /** What never ended in it, so that it ended itself. */
  endlessCall?: string
}

/** Keeps a host running until the room is stopped. One that hangs or dies is replaced. */
export async function superviseHost(options: HostOptions, onFirstReady: (room: LocalRoom) => void): Promise<void> {
  const stop = new AbortController()
  for (const event of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect']) process.on(event, () => stop.abort())
  process.channel?.unref()
  const log = logTo(options.dataFolder)
  const hungCalls: string[] = []
  let crashTimes: number[] = []
  let room: LocalRoom | undefined
  const onReady = (ready: LocalRoom) => {
    if (!room) onFirstReady(ready)
    room = ready
  }
  for (;;) {
    const port = room ? Number(new URL(room.url).port) : options.port
    // A first time may have been by chance, and a client that sends its call again mustn't suffer for it.
    const endlessCalls = hungCalls.filter((call, place) => hungCalls.indexOf(call) < place)
    const { wasReady, failure, endlessCall } = await runHost({ ...options, port, endlessCalls }, stop, onReady)
    if (stop.signal.aborted) return
    if (endlessCall) hungCalls.push(endlessCall)
    else crashTimes = [...crashTimes.filter((time) => time > Date.now() - 60_000), Date.now()]
    if (!wasReady || crashTimes.length > MAX_CRASHES_A_MINUTE) {
      const error =
        failure ?? new RoomError('not_started', `The room keeps ending: see its log in ${options.dataFolder}.`)
      if (error.code !== 'already_running') log(error.message)
      throw error
    }
    log(`Restarting the room${endlessCall ? `, because ${endlessCall.split(' ')[1]} never ended` : ''}.`)
  }
}

async function runHost(options: HostOptions, stop: AbortController, onReady: (room: LocalRoom) => void) {
  const note = openNote(options.dataFolder)
  const host = fork(join(dirname(roomProgram()), 'host.js'), [JSON.stringify(options)], {
    stdio: ['ignore', 'ignore', 'pipe', 'ipc', note],
  })
  const end: HostEnd = { wasReady: false }
  host.stderr?.on('data', (chunk) => logTo(options.dataFolder)(String(chunk).trim()))
  host.on('message', (message: HostMessage) => {
    if (message.type === 'failed') end.failure = new RoomError(message.code, message.message)
    if (message.type !== 'ready') return
    end.wasReady = true
    onReady(message.room)
  })
  const watch = setInterval(() => {
    // A room whose data was deleted would go on writing into nothing, and keep its port.
    if (end.wasReady && !existsSync(join(options.dataFolder, DATABASE_FILE))) stop.abort()
  }, BEAT_MS)
  const onStop = () => stopHost(host)
  stop.signal.addEventListener('abort', onStop)
  try {
    await once(host, 'close')
    end.endlessCall = readNote(note)
    return end
  } finally {
    stop.signal.removeEventListener('abort', onStop)
    clearInterval(watch)
    closeSync(note)
  }
}

/** A file without a name, which only the two processes hold. */
function openNote(dataFolder: string): number {
  try {
    mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
    const path = join(dataFolder, `note-${randomUUID()}`)
    const descriptor = openSync(path, 'wx+', 0o600)
    unlinkSync(path)
    return descriptor
  } catch (error) {
    throw asRoomError(error, dataFolder)
  }
}

function readNote(descriptor: number): string {
  const bytes = Buffer.alloc(NOTE_BYTES)
  return bytes.toString('latin1', 0, readSync(descriptor, bytes, 0, NOTE_BYTES, 0)).trim()
}

function stopHost(host: ChildProcess): void {
  host.kill()
  setTimeout(() => host.kill('SIGKILL'), STOP_WAIT_MS).unref()
}
