import { statSync } from 'node:fs'
import { join } from 'node:path'
import { replacePrivateJson } from '@varlo/protocol/node/replaceFile'
import { PROOF_HEADER, PROOF_PATH, wasAskedHere } from '@varlo/protocol/roomProof'
import { SteadyClock } from '../clock'
import {
  DATABASE_FILE,
  FILES_FOLDER,
  type LocalRoom,
  OWNER_KEY_FILE,
  portsOf,
  ROOM_FILE,
  readLocalRoom,
} from '../local/dataFolder'
import type { FolderSwap } from '../local/folderSwap'
import { notingProgress } from '../local/progress'
import { proofsFor } from '../local/proofs'
import { notePorts } from '../local/provenPorts'
import { STATUS_PATH } from '../local/status'
import { RoomError } from '../RoomError'
import { Room } from '../room'
import { openFreePorts, openHeldPorts, openPorts, type Ports } from '../serve/ports'
import { serve } from '../serve/serve'
import { Store } from '../store/store'
import { watchCalls } from './callWatch'
import { nextMark } from './databaseFile'
import { OwnPorts } from './heldPorts'
import type { HostMessage, HostOptions } from './hostMessages'
import { noteClose } from './lastClose'
import { loadFunctions, usualFunctionsFile } from './loadFunctions'
import { openLocalCalls } from './localCalls'
import { logTo } from './logFile'
import { loadSecrets } from './secretFiles'
import { checkInBackground, openDatabase } from './soundness'

const MARK_EVERY_MS = 60 * 60_000
// Damage that the second host in a row finds on the disk may be believed.
const BELIEVE_FOR_MS = 60_000

/** Opens the data folder and serves it. `onDamage` is told when its database turns out to be damaged. */
export async function openHost(options: HostOptions, onDamage: (error: RoomError) => void) {
  const { dataFolder, functionsFile = usualFunctionsFile() } = options
  const log = logTo(dataFolder)
  const builtAt = statSync(functionsFile).mtimeMs
  // The database comes first: its lock decides whose folder this is.
  const databasePath = join(dataFolder, DATABASE_FILE)
  const { sqlite, isUnchecked } = await openDatabase(databasePath)
  const secrets = loadSecrets(dataFolder, options.mayMake)
  const clock = new SteadyClock()
  const functions = loadFunctions(functionsFile, clock, log)
  const progress = notingProgress(dataFolder)
  const store = new Store(sqlite, functions.schema(), progress.note)
  progress.end()
  clock.goOnFrom(store.lastCreationTime)
  const ownPorts = await OwnPorts.take(options.heldPorts)
  const ports = await choosePorts(options, ownPorts)
  const { url, siteUrl } = ports
  const guard = watchCalls(options.endlessCalls ?? [])
  const filesFolder = join(dataFolder, FILES_FOLDER)
  const proofs = proofsFor(secrets.ownerKey, dataFolder)
  const proofsAt = (port: number, challenge: string) =>
    proofs(wasAskedHere(challenge, port, ownPorts.heldForMs(port)) ? challenge : '')
  const prove = (port: number, challenge: string) => proofsAt(port, challenge).folderProof
  const before = readLocalRoom(dataFolder)
  const calls = await openLocalCalls({
    place: before?.callPort ?? portOf(siteUrl) + 1,
    ownPorts,
    sealKey: secrets.sealKey,
    askRoom: (question) => room.call('query', question),
    prove,
    log,
  })
  const swapFolder = (swap: FolderSwap) => void process.send?.({ type: 'swap', ...swap } satisfies HostMessage)
  const services = { filesFolder, callSettings: calls.settings, clock, log, guard, swapFolder }
  const room: Room = new Room({ functions, store, secrets, url, siteUrl, ...services })

  const pid = process.ppid
  const answerFirst = (request: Request) => {
    const { pathname, searchParams } = new URL(request.url)
    const port = portOf(request.url)
    const challenge = searchParams.get('challenge') ?? ''
    if (pathname === PROOF_PATH)
      return new Response(null, { status: 204, headers: { [PROOF_HEADER]: prove(port, challenge) } })
    if (pathname !== STATUS_PATH) return undefined
    const isOutdated = (statSync(functionsFile, { throwIfNoEntry: false })?.mtimeMs ?? builtAt) !== builtAt
    return Response.json({ ...proofsAt(port, challenge), pid, isOutdated, lastSwap: options.lastSwap ?? null })
  }
  const closePorts = serve(room, ports, { answerFirst, prove: (challenge) => prove(portOf(url), challenge) })
  const place = { url, siteUrl, callPort: calls.port }
  // Whoever listens where the room ran before may hope for a program that wasn't told of its move.
  if (before) notePorts(dataFolder, [...portsOf(before), ...(before.leftPorts ?? [])])
  await replacePrivateJson(join(dataFolder, ROOM_FILE), { ...place, pid })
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
async function choosePorts({ dataFolder, port }: HostOptions, ownPorts: OwnPorts): Promise<Ports> {
  const [client, site] = [ownPorts.socketOf('client'), ownPorts.socketOf('site')]
  if (client && site) return openHeldPorts(client, site)
  const lastUrl = readLocalRoom(dataFolder)?.url
  const kept = port ?? (lastUrl && portOf(lastUrl))
  const ports = await (kept ? openPorts(kept) : openFreePorts())
  ownPorts.leave('client', ports.client)
  ownPorts.leave('site', ports.site)
  return ports
}

function portOf(address: string): number {
  return Number(new URL(address).port)
}
