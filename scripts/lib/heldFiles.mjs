import { closeSync, existsSync, openSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { ROOT, StepError, succeeds } from './steps.mjs'

const ROOM = join(ROOT, 'packages/room-host/dist')
const RELEASE_WAIT_MS = 10_000

/**
 * Windows deletes no program or library that runs, so npm would fail halfway, with most packages gone. The room is
 * stopped for it, and the next start brings it back. What else runs is the person's to close.
 */
export async function releaseFiles(folder) {
  if (process.platform !== 'win32' || !existsSync(folder)) return
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.(node|exe|dll)$/i.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
  let held = files.filter(isHeld)
  if (held.length > 0 && held.every(isOfRoom)) {
    stopRoom()
    // Its processes end one after another.
    for (const deadline = Date.now() + RELEASE_WAIT_MS; held.length > 0 && Date.now() < deadline; ) {
      await sleep(100)
      held = held.filter(isHeld)
    }
  }
  if (held.length === 0) return
  throw new StepError(
    'Close Varlo Roda first: the update replaces files that it uses. A bridge in a terminal of its own counts too.',
  )
}

/** Whoever waits for the room, such as an agent's `varlo`, would start it again in the middle of the install. */
function stopRoom() {
  const [program, stopped] = ['varlo-room.js', 'stopped.js'].map((name) => join(ROOM, name))
  // So that the next build makes it anew.
  rmSync(join(ROOM, '.built'), { force: true })
  if (existsSync(program)) renameSync(program, stopped)
  succeeds(process.execPath, [stopped, 'stop'], { stdio: 'ignore' })
}

const isOfRoom = (file) => file.includes('libsql')

function isHeld(file) {
  try {
    closeSync(openSync(file, 'r+'))
    return false
  } catch {
    return true
  }
}
