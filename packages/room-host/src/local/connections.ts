import { randomUUID } from 'node:crypto'
import { on } from 'node:events'
import { Agent, type ClientRequestArgs } from 'node:http'
import { connect, type Socket } from 'node:net'
import { dirname } from 'node:path'
import type { Duplex } from 'node:stream'
import { newChallenge, PROOF_HEADER, PROOF_PATH } from '@varlo/protocol/roomProof'
import { RoomError } from '../RoomError'
import { type OwnedRoom, portsOf, readLocalRoom, readOwnerKey, roomDataFolder } from './dataFolder'
import { proofsFor } from './proofs'

const PROOF_WAIT_MS = 10_000
const MAX_ANSWER_LENGTH = 4096
const LOOPBACK = '127.0.0.1'
const LOOPBACK_HOSTS = [LOOPBACK, '::1', 'localhost']

type Prove = (challenge: string) => string
type Opened = (error: Error | null, socket: Duplex) => void

/**
 * How Node's HTTP clients connect to any room. While the one on this computer is down, another user may take its port:
 * so on each new connection nothing is sent before the program there has proven that it knows the owner key. Whoever
 * can't read that key, as in a container, connects as to a room elsewhere.
 */
export class RoomAgent extends Agent {
  constructor(private readonly dataFolder?: string) {
    // As Node's own.
    super({ keepAlive: true, scheduling: 'lifo', timeout: 5000 })
  }

  override createConnection(place: ClientRequestArgs, opened: Opened = () => {}): undefined {
    const prove = localRoomAt(place, this.dataFolder)
    if (prove) connectProven(place, prove, opened)
    else opened(null, connect({ host: place.host ?? LOOPBACK, port: Number(place.port), noDelay: true }))
  }
}

/** For what only the owner may ask: it goes to the room of that key, whatever lies in `room.json`. */
export function ownersConnections(room: OwnedRoom) {
  return (place: ClientRequestArgs, opened: Opened): undefined => connectProven(place, proverOf(room), opened)
}

/** For a page, which can't read the key itself. */
export function provesRoom(challenge: string, proof: string, dataFolder = roomDataFolder()): boolean {
  const room = readLocalRoom(dataFolder)
  return room !== undefined && proverOf(room)(challenge) === proof
}

export function leadsToLocalRoom(address: string): boolean {
  return proverAt(address) !== undefined
}

/** For an address that another program will open, as a browser. Any that isn't of the room on this computer is safe. */
export function isSafeToOpen(address: string): Promise<boolean> {
  const prove = proverAt(address)
  if (!prove) return Promise.resolve(true)
  return new Promise((resolve) => {
    connectProven({ port: new URL(address).port }, prove, (refusal, socket) => {
      socket.destroy()
      resolve(!refusal)
    })
  })
}

function proverAt(address: string): Prove | undefined {
  const { protocol, hostname, port } = new URL(address)
  return protocol === 'http:' ? localRoomAt({ host: hostname.replace(/^\[|\]$/g, ''), port }) : undefined
}

function localRoomAt({ host, port }: ClientRequestArgs, dataFolder = roomDataFolder()): Prove | undefined {
  const room = LOOPBACK_HOSTS.includes(host ?? LOOPBACK) ? readLocalRoom(dataFolder) : undefined
  // Nobody can prove to be the room where it no longer is, not even by asking it.
  if (room?.leftPorts?.includes(Number(port))) return () => randomUUID()
  if (!room || !portsOf(room).includes(Number(port))) return undefined
  try {
    return proverOf(room)
  } catch {
    return undefined
  }
}

function proverOf(room: OwnedRoom): Prove {
  const prove = proofsFor(readOwnerKey(room), dirname(room.ownerKeyFile))
  return (challenge) => prove(challenge).folderProof
}

function connectProven({ port }: ClientRequestArgs, prove: Prove, opened: Opened): undefined {
  // The room listens there alone, and `localhost` may lead elsewhere first.
  const socket = connect({ host: LOOPBACK, port: Number(port), noDelay: true })
  let isOpen = false
  socket.once('connect', () => {
    isOpen = true
  })
  requireProof(socket, newChallenge(Number(port)), prove).then(
    () => opened(null, socket),
    (cause) => {
      socket.destroy()
      opened(isOpen ? notProven(port, cause) : cause, socket)
    },
  )
}

async function requireProof(socket: Socket, challenge: string, prove: Prove): Promise<void> {
  socket.write(`GET ${PROOF_PATH}?challenge=${challenge} HTTP/1.1\r\nhost: ${LOOPBACK}\r\n\r\n`)
  const lines = (await readHead(socket)).split('\r\n')
  if (!lines.includes(`${PROOF_HEADER}: ${prove(challenge)}`)) throw new Error('The proof is missing or wrong.')
}

async function readHead(socket: Socket): Promise<string> {
  let text = ''
  for await (const [bytes] of on(socket, 'data', { close: ['end'], signal: AbortSignal.timeout(PROOF_WAIT_MS) })) {
    text += bytes
    if (text.includes('\r\n\r\n') || text.length > MAX_ANSWER_LENGTH) break
  }
  return text
}

function notProven(port: unknown, cause: unknown): RoomError {
  const sentence = `What answers at port ${port} is not the room on this computer, so nothing was sent there`
  return new RoomError('not_proven', `${sentence}: see what uses that port, or run \`varlo-room start\`.`, { cause })
}
