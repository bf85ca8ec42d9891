import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isRunning } from '@varlo/protocol/node/isRunning'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { RoomError } from '../RoomError'
import { LOG_FILE, type LocalRoom, roomDataFolder } from './dataFolder'
import { launchRoom, ONLY_EXISTING } from './launch'
import { updateProgress } from './progress'
import { askStatus, runningLocalRoom } from './status'

// Long enough for a room that hangs to be ended and started again by its watcher.
const START_WAIT_MS = 30_000
const STOP_WAIT_MS = 10_000
const PAUSE_MS = 25
const UPDATE_PAUSE_MS = 250
const TELL_EVERY_MS = 2000

const starts = new Map<string, Promise<LocalRoom>>()

/**
 * The running room; started first, and left running, if none runs or it was built anew since. Fails with one sentence,
 * also where there is no room: only whoever may make one gets a new one. A large room may first have to be brought up to
 * date, which the person at a terminal reads there.
 */
export function ensureLocalRoom(dataFolder = roomDataFolder(), { mayMake = false } = {}): Promise<LocalRoom> {
  const key = `${mayMake} ${dataFolder}`
  const start = starts.get(key) ?? startTelling(dataFolder, mayMake).finally(() => starts.delete(key))
  starts.set(key, start)
  return start
}

/** Answers whether a room was running. Whoever misses it may have started it again by then. */
export async function stopLocalRoom(dataFolder = roomDataFolder()): Promise<boolean> {
  const room = await runningLocalRoom(dataFolder)
  if (!room) return false
  askToStop(room)
  // An ended process counts as running until its parent has taken note, which some parents never do.
  for (const deadline = Date.now() + STOP_WAIT_MS; isRunning(room.pid) && Date.now() < deadline; ) await sleep(PAUSE_MS)
  if ((await runningLocalRoom(dataFolder))?.pid !== room.pid) return true
  throw new RoomError('not_stopped', `The room is still running: end process ${room.pid} by hand.`)
}

function startTelling(dataFolder: string, mayMake: boolean): Promise<LocalRoom> {
  const timer = setInterval(() => {
    const share = updateProgress(dataFolder)
    if (share !== undefined) console.error(`The room is being updated: ${Math.floor(share * 100)} %`)
  }, TELL_EVERY_MS)
  return findOrStart(dataFolder, mayMake).finally(() => clearInterval(timer))
}

async function findOrStart(dataFolder: string, mayMake: boolean): Promise<LocalRoom> {
  let deadline = Date.now() + START_WAIT_MS
  for (;;) {
    for (; updateProgress(dataFolder) !== undefined; await sleep(UPDATE_PAUSE_MS)) deadline = Date.now() + START_WAIT_MS
    const status = await askStatus(dataFolder)
    if (status && !status.isOutdated) return status.room
    if (status?.isOfFolder) askToStop(status.room)
    if (Date.now() > deadline) {
      const log = join(dataFolder, LOG_FILE)
      throw new RoomError('not_started', `The room doesn't answer: look at ${log}, end its processes and try again.`)
    }
    // Of two that start at once, the database's lock lets one through. The other finds that one's room next time round.
    await launchRoom(dataFolder, { args: mayMake ? [] : [ONLY_EXISTING] }).catch((error) => {
      if (!(error instanceof RoomError && error.code === 'already_running')) throw error
      // Only the lock tells whose folder an early build's room has open.
      if (status && !status.isOfFolder) askToStop(status.room)
      return sleep(PAUSE_MS + Math.random() * 4 * PAUSE_MS)
    })
  }
}

function askToStop({ pid }: LocalRoom): void {
  try {
    process.kill(pid)
  } catch (error) {
    if (systemErrorCode(error) !== 'ESRCH') throw error
  }
}
