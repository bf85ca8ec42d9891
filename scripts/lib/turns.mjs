import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isDiskFull, ROOT, StepError } from './steps.mjs'

const FOLDER = join(ROOT, '.cache')
const TURN_FILE = join(FOLDER, 'turn')

/** Two commands may start at once in one clone; only one of them installs or builds at a time. */
export async function inTurn(work) {
  for (let tries = 0; !takeTurn(); tries++) {
    if (tries === 10) console.log('Waiting for another install or build to finish…')
    await sleep(100)
  }
  try {
    return await work()
  } finally {
    rmSync(TURN_FILE, { force: true })
  }
}

/** Call what it gives once the tests are over: it tells whether others in this clone still run some. */
export function beginTests() {
  const folder = join(FOLDER, 'tests')
  const file = join(folder, String(process.pid))
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, String(process.pid))
  return () => {
    rmSync(file, { force: true })
    return readdirSync(folder).some((name) => !holderIsGone(join(folder, name)))
  }
}

function takeTurn() {
  try {
    mkdirSync(FOLDER, { recursive: true })
    writeFileSync(TURN_FILE, String(process.pid), { flag: 'wx' })
    return true
  } catch (error) {
    if (isDiskFull(error)) throw error
    if (error.code !== 'EEXIST') throw new StepError(`You can't write to ${FOLDER}: see whose it is, then try again.`)
    if (holderIsGone(TURN_FILE)) rmSync(TURN_FILE, { force: true })
    return false
  }
}

/** After a restart, and in each new container, other programs have the numbers of earlier ones. */
function holderIsGone(file) {
  try {
    const { mtimeMs } = statSync(file)
    const pid = Number(readFileSync(file, 'utf8'))
    // Its number follows at once, unless the disk is full or the power was cut.
    if (pid === 0) return Date.now() - mtimeMs > 1000
    if (pid === process.pid || mtimeMs < Date.now() - uptime() * 1000) return true
    process.kill(pid, 0)
    return false
  } catch (error) {
    return error.code === 'ESRCH'
  }
}
