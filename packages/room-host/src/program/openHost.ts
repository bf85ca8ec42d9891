import { readFileSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replacePrivateJson } from '@varlo/protocol/node/replaceFile'
import { isAskedAt, PROOF_HEADER, PROOF_PATH } from '@varlo/protocol/roomProof'
import { SteadyClock } from '../clock'
import { Functions } from '../functions/functions'
import {
  DATABASE_FILE,
  FILES_FOLDER,
  type LocalRoom,
  OWNER_KEY_FILE,
  portsOf,
  ROOM_FILE,
  readLocalRoom,
  usualDataFolder,
} from '../local/dataFolder'
import { roomProgram } from '../local/launch'
import { notingProgress } from '../local/progress'
import { proofsFor } from '../local/proofs'
import { STATUS_PATH } from '../local/status'
import { RoomError } from '../RoomError'
import { Room } from '../room'
import { openFreePorts, openHeldPorts, openPorts, type Ports } from '../serve/ports'
import { serve } from '../serve/serve'
import { Store } from '../store/store'
import { watchCalls } from './callWatch'
import { nextMark } from './databaseFile'
import { leavePort, type TakenPorts, takePorts } from './heldPorts'
import type { HostOptions } from './hostMessages'
import { noteClose } from './lastClose'
import { openLocalCalls } from './localCalls'
import { logTo } from './logFile'
import { loadSecrets } from './secretFiles'
import { checkInBackground, openDatabase } from './soundness'

const USUAL_PORT = 3210
const MARK_EVERY_MS = 60 * 60_000
// Damage that the second host in a row finds on the disk may be believed.
const BELIEVE_FOR_MS = 60_000

/** Opens the data folder and serves it. `onDamage` is told when its database turns out to be damaged. */
export async function openHost(options: HostOptions, onDamage: (error: RoomError) => void) {
  const { dataFolder, functionsFile = join(dirname(roomProgram()), 'functions.json') } = options
  const log = logTo(dataFolder)
  const builtAt = statSync(functionsFile).mtimeMs
  // The database comes first: its lock decides whose folder this is.
  const databasePath = join(dataFolder, DATABASE_FILE)
  const { sqlite, isUnchecked } = await openDatabase(databasePath)
  const secrets = loadSecrets(dataFolder)
  const clock = new SteadyClock()
  const compiledAhead = readIfPossible(`${functionsFile}.code`)
  const functions = new Functions(JSON.parse(readFileSync(functionsFile, 'utf8')), clock, log, compiledAhead)
  const progress = notingProgress(dataFolder)
  const store = new Store(sqlite, functions.schema(), progress.note)
  progress.end()
  clock.goOnFrom(store.lastCreationTime)
  const heldPorts = await takePorts(options.heldPorts)
  const ports = await choosePorts(options, heldPorts)
  const { url, siteUrl } = ports
  const guard = watchCalls(options.endlessCalls ?? [])
  const filesFolder = join(dataFolder, FILES_FOLDER)
  const proofs = proofsFor(secrets.ownerKey, dataFolder)
  const proofsAt = (port: number | string, challenge: string) => proofs(isAskedAt(port, challenge) ? challenge : '')
  const prove = (port: number | string, challenge: string) => proofsAt(port, challenge).folderProof
  const before = readLocalRoom(dataFolder)
  const calls = await openLocalCalls({
    place: heldPorts.get('calls') ?? before?.callPort ?? Number(new URL(siteUrl).port) + 1,
    sealKey: secrets.sealKey,
    askRoom: (question) => room.call('query', question),
    prove,
    log,
  })
  const services = { filesFolder, callSettings: calls.settings, clock, log, guard }
  const room: Room = new Room({ functions, store, secrets, url, siteUrl, ...services })

  const pid = process.ppid
  const answerFirst = (request: Request) => {
    const { pathname, searchParams, port } = new URL(request.url)
    const challenge = searchParams.get('challenge') ?? ''
    if (pathname === PROOF_PATH)
      return new Response(null, { status: 204, headers: { [PROOF_HEADER]: prove(port, challenge) } })
    if (pathname !== STATUS_PATH) return undefined
    const isOutdated = (statSync(functionsFile, { throwIfNoEntry: false })?.mtimeMs ?? builtAt) !== builtAt
    return Response.json({ ...proofsAt(port, challenge), pid, isOutdated })
  }
  const closePorts = serve(room, ports, { answerFirst, prove: (challenge) => prove(new URL(url).port, challenge) })
  const place = { url, siteUrl, callPort: calls.port }
  const leftPorts = [...(before?.leftPorts ?? []), ...(before ? portsOf(before) : [])].filter(
    (port, index, all) => all.indexOf(port) === index && !portsOf(place).includes(port),
  )
  await replacePrivateJson(join(dataFolder, ROOM_FILE), {
    ...place,
    pid,
    ...(leftPorts.length > 0 && { leftPorts }),
  })
  const closing = new AbortController()
  const mark = keepMarked(room, options.mark)
  if (isUnchecked) {
    void checkInBackground(room, databasePath, closing.signal).then((damage) => damage && onDamage(damage))
  }
  sqlite.onDoubt = (fault) => {
    if (fault.code === 'damaged' && options.isRestart && performance.now() < BELIEVE_FOR_MS) return
    log(`Opening the database anew. ${fault.message}`)
    process.kill(process.pid, 'SIGKILL')
  }
  const localRoom: LocalRoom = { url, siteUrl, pid, ownerKeyFile: join(dataFolder, OWNER_KEY_FILE) }
  return {
    localRoom,
    mark: await mark,
    async close() {
      closing.abort()
      closePorts()
      calls.close()
      await room.close()
      noteClose(databasePath, 'sound')
    },
  }
}

/** For a file that only saves time. */
function readIfPossible(path: string) {
  try {
    return readFileSync(path)
  } catch {
    return undefined
  }
}

/** Answers the first mark, unless the disk took none. Later ones tell copies of a running room from the room itself. */
async function keepMarked({ engine }: Room, first: number): Promise<number | undefined> {
  let mark = first
  const put = async () => {
    try {
      await engine.betweenTransactions((sqlite) => sqlite.mark(mark))
      return true
    } catch (error) {
      if (error instanceof RoomError && error.code === 'disk_full') return false
      throw error
    }
  }
  const isMarked = await put()
  setInterval(() => {
    mark = nextMark(mark)
    void put().catch(() => {})
  }, MARK_EVERY_MS).unref()
  return isMarked ? first : undefined
}

/** A room keeps its port for good: pairings and links store it. */
async function choosePorts({ dataFolder, port }: HostOptions, held: TakenPorts): Promise<Ports> {
  const [client, site] = [held.get('client'), held.get('site')]
  if (client && site) return openHeldPorts(client, site)
  const lastUrl = readLocalRoom(dataFolder)?.url
  const kept = port ?? (lastUrl && Number(new URL(lastUrl).port))
  const ports = await (kept
    ? openPorts(kept)
    : openFreePorts(dataFolder === usualDataFolder() ? USUAL_PORT : undefined))
  leavePort('client', ports.client)
  leavePort('site', ports.site)
  return ports
}
