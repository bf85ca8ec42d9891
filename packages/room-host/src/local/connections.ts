import { randomUUID } from 'node:crypto'
import { on, once } from 'node:events'
import { Agent, type ClientRequestArgs } from 'node:http'
import { connect, type Socket } from 'node:net'
import { dirname, resolve } from 'node:path'
import type { Duplex } from 'node:stream'
import { newChallenge, PROOF_HEADER, PROOF_PATH, PROOF_WAIT_MS } from '@varlo/protocol/roomProof'
import { RoomError } from '../RoomError'
import { type OwnedRoom, portsOf, readLocalRoom, readOwnerKey, roomDataFolder } from './dataFolder'
import { proofsFor } from './proofs'
import { hasProven, noteOf, noteProven, roomNotedAt } from './provenPorts'

const MAX_ANSWER_LENGTH = 4096
const LOOPBACK = '127.0.0.1'
const LOOPBACK_HOSTS = [LOOPBACK, '::1', 'localhost']

/** Which room has to prove itself, and how it would answer a challenge. */
interface Expected {
  dataFolder: string
  proofOf(challenge: string): string
}
type Opened = (error: Error | null, socket: Duplex) => void

/**
 * How Node's HTTP clients connect to any room. While the one on this computer is down, another user may take its port:
 * so on each new connection nothing is sent before the program there has proven that it knows the owner key. That holds
 * for each port at which it has done so once, also while the room's folder is away. Whoever never had that proof and
 * can't read the key, as in a container, connects as to a room elsewhere.
 */
export class RoomAgent extends Agent {
  constructor(private readonly dataFolder?: string) {
    // As Node's own.
    super({ keepAlive: true, scheduling: 'lifo', timeout: 5000 })
  }

  override createConnection(place: ClientRequestArgs, opened: Opened = () => {}): undefined {
    const room = localRoomAt(place, this.dataFolder)
    if (room) connectProven(place, room, opened)
    else opened(null, connect({ host: place.host ?? LOOPBACK, port: Number(place.port), noDelay: true }))
  }
}

/** For what only the owner may ask: it goes to the room of that key, whatever lies in `room.json`. */
export function ownersConnections(room: OwnedRoom) {
  return (place: ClientRequestArgs, opened: Opened): undefined => connectProven(place, expectedOf(room), opened)
}

/** For a page, which can't read the key itself. */
export function provesRoom(challenge: string, proof: string, dataFolder = roomDataFolder()): boolean {
  const room = readLocalRoom(dataFolder)
  return room !== undefined && expectedOf(room).proofOf(challenge) === proof
}

export function leadsToLocalRoom(address: string): boolean {
  return roomBehind(address) !== undefined
}

/** For an address that another program will open, as a browser. Any that isn't of the room on this computer is safe. */
export function isSafeToOpen(address: string): Promise<boolean> {
  const room = roomBehind(address)
  if (!room) return Promise.resolve(true)
  return new Promise((resolve) => {
    connectProven({ port: new URL(address).port }, room, (refusal, socket) => {
      socket.destroy()
      resolve(!refusal)
    })
  })
}

function roomBehind(address: string): Expected | undefined {
  const { protocol, hostname, port } = new URL(address)
  return protocol === 'http:' ? localRoomAt({ host: hostname.replace(/^\[|\]$/g, ''), port }) : undefined
}

function localRoomAt({ host, port: given }: ClientRequestArgs, folder = roomDataFolder()): Expected | undefined {
  if (!LOOPBACK_HOSTS.includes(host ?? LOOPBACK)) return undefined
  const port = Number(given)
  const dataFolder = resolve(folder)
  const room = readLocalRoom(dataFolder)
  try {
    if (room && portsOf(room).includes(port)) return expectedOf(room)
    if (!hasProven(dataFolder, port)) return undefined
    const moved = roomNotedAt(port)
    if (moved) return expectedOf(moved)
  } catch (error) {
    if (!(error instanceof RoomError || hasProven(dataFolder, port))) return undefined
  }
  // Where the room no longer is, or while its key is away, nobody can prove to be it: not even by asking it.
  return { dataFolder, proofOf: () => randomUUID() }
}

function expectedOf(room: OwnedRoom): Expected {
  const dataFolder = dirname(room.ownerKeyFile)
  const proofs = proofsFor(readOwnerKey(room), dataFolder)
  return { dataFolder, proofOf: (challenge) => proofs(challenge).folderProof }
}

function connectProven({ port }: ClientRequestArgs, room: Expected, opened: Opened): undefined {
  // The room listens there alone, and `localhost` may lead elsewhere first.
  const socket = connect({ host: LOOPBACK, port: Number(port), noDelay: true })
  let isOpen = false
  const asking = once(socket, 'connect', { signal: AbortSignal.timeout(PROOF_WAIT_MS) }).then(() => {
    isOpen = true
    return requireProof(socket, newChallenge(Number(port)), room)
  })
  asking.then(
    () => {
      noteProven(room.dataFolder, Number(port))
      opened(null, socket)
    },
    (cause) => {
      socket.destroy()
      opened(isOpen ? notProven(port, room, cause) : cause, socket)
    },
  )
}

async function requireProof(socket: Socket, challenge: string, { proofOf }: Expected): Promise<void> {
  socket.write(`GET ${PROOF_PATH}?challenge=${challenge} HTTP/1.1\r\nhost: ${LOOPBACK}\r\n\r\n`)
  const lines = (await readHead(socket)).split('\r\n')
  if (!lines.includes(`${PROOF_HEADER}: ${proofOf(challenge)}`)) throw new Error('The proof is missing or wrong.')
}

async function readHead(socket: Socket): Promise<string> {
  let text = ''
  for await (const [bytes] of on(socket, 'data', { close: ['end'], signal: AbortSignal.timeout(PROOF_WAIT_MS) })) {
    text += bytes
    if (text.includes('\r\n\r\n') || text.length > MAX_ANSWER_LENGTH) break
  }
  return text
}

function notProven(place: ClientRequestArgs['port'], { dataFolder }: Expected, cause: unknown): RoomError {
  const port = Number(place)
  const room = readLocalRoom(dataFolder)
  const release = `If another room has that port now, delete ${noteOf(dataFolder, port)}.`
  const sentence = !room
    ? `The room's folder ${dataFolder} is away, so nothing was sent to port ${port}: put it back, or name its new place in VARLO_ROOM_DATA. ${release}`
    : portsOf(room).includes(port)
      ? `What answers at port ${port} is not the room on this computer, so nothing was sent there: see what uses that port, or run \`npx varlo-room start\`.`
      : `The room on this computer has left port ${port}, so nothing was sent there. ${release}`
  return new RoomError('not_proven', sentence, { cause })
}
