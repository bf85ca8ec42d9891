import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { closeSync, mkdirSync, openSync, readSync, unlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { forkHidden } from '@varlo/protocol/node/forkHidden'
import type { LocalRoom } from '../local/dataFolder'
import type { FolderSwap } from '../local/folderSwap'
import { roomProgram } from '../local/launch'
import { asRoomError, RoomError, type RoomErrorCode } from '../RoomError'
import { DatabaseFile, newMark } from './databaseFile'
import { FolderSwaps } from './folderSwaps'
import { HeldPorts } from './heldPorts'
import { BEAT_MS, type HostMessage, type HostOptions, NOTE_BYTES } from './hostMessages'
import { logTo } from './logFile'
import { requireRoom } from './requireRoom'

const STOP_WAIT_MS = 5000
const MAX_CRASHES_A_MINUTE = 10
const RETRY_FOR_MS = 2 * 60_000
const RETRY_PAUSE_MS = 1000
const TELL_AWAY_MS = 10_000
const LASTING: RoomErrorCode[] = ['damaged', 'schema_mismatch']

export type RoomStart = Pick<HostOptions, 'dataFolder' | 'port' | 'functionsFile' | 'mayMake'>

interface HostEnd {
  wasReady: boolean
  failure?: RoomError
  /** What never ended in it, so that it ended itself. */
  endlessCall?: string
  /** Asked for by the owner, and the reason why it was ended. */
  swap?: FolderSwap
}

/** Keeps a host running until the room is stopped. One that hangs or dies is replaced. */
export async function superviseHost(options: RoomStart, onFirstReady: (room: LocalRoom) => void): Promise<void> {
  const stop = new AbortController()
  for (const event of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect']) process.on(event, () => stop.abort())
  process.channel?.unref()
  const log = logTo(options.dataFolder)
  const file = new DatabaseFile(options.dataFolder)
  const ports = new HeldPorts()
  const swaps = new FolderSwaps(options.dataFolder)
  stop.signal.addEventListener('abort', () => ports.release())
  const hungCalls: string[] = []
  let crashTimes: number[] = []
  let room: LocalRoom | undefined
  let lastReadyAt = 0
  const onReady = (ready: LocalRoom) => {
    if (!room) onFirstReady(ready)
    room = ready
  }
  for (;;) {
    const port = room ? Number(new URL(room.url).port) : options.port
    // A first time may have been by chance, and a client that sends its call again mustn't suffer for it.
    const endlessCalls = hungCalls.filter((call, place) => hungCalls.indexOf(call) < place)
    const start = {
      ...options,
      port,
      endlessCalls,
      mark: newMark(),
      isRestart: room !== undefined,
      mayMake: options.mayMake && !room,
      lastSwap: swaps.last,
      heldPorts: ports.names,
    }
    const end = await runHost(start, file, ports, stop, onReady)
    const { wasReady, failure, endlessCall } = end
    if (stop.signal.aborted) return
    const now = performance.now()
    if (wasReady) lastReadyAt = now
    if (await swaps.follow(end)) {
      log(swaps.last?.failure ?? `This folder was put in the place of the one that is now ${swaps.last?.before}.`)
      continue
    }
    if (endlessCall) hungCalls.push(endlessCall)
    else if (wasReady) crashTimes = [...crashTimes.filter((time) => time > now - 60_000), now]
    // A disk that was away may take a moment more. What else keeps a room from starting won't pass.
    const mayPass = room && now < lastReadyAt + RETRY_FOR_MS && !(failure && LASTING.includes(failure.code))
    if (!mayPass || crashTimes.length > MAX_CRASHES_A_MINUTE) {
      const error =
        failure ?? new RoomError('not_started', `The room keeps ending: see its log in ${options.dataFolder}.`)
      if (error.code !== 'already_running') log(error.message)
      throw error
    }
    if (!wasReady) await sleep(RETRY_PAUSE_MS)
    if (!(await file.isBack(stop.signal))) return log('The room ended, because its database is gone.')
    // No host could have started meanwhile.
    const awayMs = performance.now() - now
    lastReadyAt += awayMs
    if (awayMs > TELL_AWAY_MS) log(`The room's data was away for ${Math.round(awayMs / 1000)} seconds.`)
    log(`Restarting the room${endlessCall ? `, because ${endlessCall.split(' ')[1]} never ended` : ''}.`)
  }
}

async function runHost(
  options: HostOptions,
  file: DatabaseFile,
  ports: HeldPorts,
  stop: AbortController,
  onReady: (room: LocalRoom) => void,
): Promise<HostEnd> {
  const end: HostEnd = { wasReady: false }
  let note: number
  try {
    requireRoom(options.dataFolder, options.mayMake)
    note = openNote(options.dataFolder)
  } catch (error) {
    return { ...end, failure: asRoomError(error, options.dataFolder) }
  }
  const host = forkHidden(join(dirname(roomProgram()), 'host.js'), [JSON.stringify(options)], {
    stdio: ['ignore', 'ignore', 'pipe', 'ipc', note],
  })
  host.stderr?.on('data', (chunk) => logTo(options.dataFolder)(String(chunk).trim()))
  ports.handTo(host)
  host.on('message', (message: HostMessage, socket) => {
    if (message.type === 'port') ports.hold(message, socket)
    if (message.type === 'swap') {
      end.swap = message
      stopHost(host)
    }
    if (message.type === 'failed') end.failure = new RoomError(message.code, message.message)
    if (message.type !== 'ready') return
    end.wasReady = true
    file.noteOpened(message.mark)
    onReady(message.room)
  })
  const watch = setInterval(() => {
    // It would go on writing into what nobody will read again. Closing would touch what now lies in that place.
    if (end.wasReady && file.isLost) host.kill('SIGKILL')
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
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
  const path = join(dataFolder, `note-${randomUUID()}`)
  const descriptor = openSync(path, 'wx+', 0o600)
  unlinkSync(path)
  return descriptor
}

function readNote(descriptor: number): string {
  const bytes = Buffer.alloc(NOTE_BYTES)
  return bytes.toString('latin1', 0, readSync(descriptor, bytes, 0, NOTE_BYTES, 0)).trim()
}

function stopHost(host: ChildProcess): void {
  host.kill()
  setTimeout(() => host.kill('SIGKILL'), STOP_WAIT_MS).unref()
}
