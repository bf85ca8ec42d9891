import { readFileSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replacePrivateJson } from '@varlo/protocol/node/replaceFile'
import { realClock } from '../clock'
import { Functions } from '../functions/functions'
import { type LocalRoom, OWNER_KEY_FILE, ROOM_FILE, readLocalRoom, usualDataFolder } from '../local/dataFolder'
import { roomProgram } from '../local/launch'
import { proofOf, STATUS_PATH } from '../local/status'
import { Room } from '../room'
import { openFreePorts, openPorts, type Ports } from '../serve/ports'
import { serve } from '../serve/serve'
import { Sqlite } from '../store/sqlite'
import { Store } from '../store/store'
import { watchCalls } from './callWatch'
import { DATABASE_FILE, type HostOptions } from './hostMessages'
import { openLocalCalls } from './localCalls'
import { logTo } from './logFile'
import { loadSecrets } from './secretFiles'

const USUAL_PORT = 3210
// Checking a larger file would hold up every start. Damage there is reported when a function meets it.
const CHECK_UP_TO_BYTES = 32 * 1024 * 1024

/** Opens the data folder and serves it. */
export async function openHost(options: HostOptions) {
  const { dataFolder, functionsFile = join(dirname(roomProgram()), 'functions.json') } = options
  const log = logTo(dataFolder)
  const builtAt = statSync(functionsFile).mtimeMs
  // The database comes first: its lock decides whose folder this is.
  const sqlite = openDatabase(join(dataFolder, DATABASE_FILE))
  const secrets = loadSecrets(dataFolder)
  const functions = new Functions(JSON.parse(readFileSync(functionsFile, 'utf8')), realClock, log)
  const store = new Store(sqlite, functions.schema())
  const ports = await choosePorts(options)
  const { url, siteUrl } = ports
  const guard = watchCalls(options.endlessCalls ?? [])
  const filesFolder = join(dataFolder, 'files')
  const calls = await openLocalCalls(Number(new URL(siteUrl).port) + 1, secrets.sealKey, log)
  const services = { filesFolder, callSettings: calls.settings, clock: realClock, log, guard }
  const room = new Room({ functions, store, secrets, url, siteUrl, ...services })

  const pid = process.ppid
  const closePorts = serve(room, ports, (request) => {
    const { pathname, searchParams } = new URL(request.url)
    if (pathname !== STATUS_PATH) return undefined
    const isOutdated = (statSync(functionsFile, { throwIfNoEntry: false })?.mtimeMs ?? builtAt) !== builtAt
    return Response.json({ proof: proofOf(secrets.ownerKey, searchParams.get('challenge') ?? ''), pid, isOutdated })
  })
  await replacePrivateJson(join(dataFolder, ROOM_FILE), { url, siteUrl, pid })
  const localRoom: LocalRoom = { url, siteUrl, pid, ownerKeyFile: join(dataFolder, OWNER_KEY_FILE) }
  return {
    localRoom,
    close() {
      closePorts()
      calls.close()
      return room.close()
    },
  }
}

function openDatabase(path: string): Sqlite {
  const sqlite = new Sqlite(path)
  if (statSync(path).size <= CHECK_UP_TO_BYTES) sqlite.checkForDamage()
  return sqlite
}

/** A room keeps its port for good: pairings and links store it. */
function choosePorts({ dataFolder, port }: HostOptions): Promise<Ports> {
  const lastUrl = readLocalRoom(dataFolder)?.url
  const kept = port ?? (lastUrl && Number(new URL(lastUrl).port))
  return kept ? openPorts(kept) : openFreePorts(dataFolder === usualDataFolder() ? USUAL_PORT : undefined)
}
