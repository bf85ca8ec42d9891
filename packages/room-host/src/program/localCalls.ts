import type { ChildProcess } from 'node:child_process'
import { createHmac } from 'node:crypto'
import { once } from 'node:events'
import { type AddressInfo, createServer, type Server } from 'node:net'
import { dirname, join } from 'node:path'
import type { CallKeys, FromCallServer, ToCallServer } from '@varlo/call-server/programMessages'
import { forkHidden } from '@varlo/protocol/node/forkHidden'
import { type Call, NOBODY } from '../functions/call'
import { roomProgram } from '../local/launch'
import { onFreePort } from '../serve/ports'
import type { OwnPorts } from './heldPorts'

const MAY_HEAR_CALL = 'callJobs:mayHearCall'

interface CallsOptions {
  /** The port to take if it is free, unless an earlier host left one. */
  place: number
  ownPorts: OwnPorts
  sealKey: string
  askRoom(question: Call): Promise<string>
  prove(port: number, challenge: string): string
  log(line: string): void
}

export interface LocalCalls {
  port: number
  /** What makes the functions send calls here. */
  settings: Record<string, string>
  close(): void
}

/**
 * Holds the call server's port and hands it each connection. So it runs only from the first call on, and when it has
 * died, the windows' next try finds the port open and starts it again.
 */
export async function openLocalCalls(options: CallsOptions): Promise<LocalCalls> {
  const { sealKey, askRoom, prove, log } = options
  const keys: CallKeys = { key: 'local', secret: createHmac('sha256', sealKey).update('calls').digest('base64url') }
  const door = await openDoor(options)
  const { port } = door.address() as AddressInfo
  let running: ChildProcess | undefined
  let mediaPort: number | undefined

  function start(): ChildProcess {
    const child = forkHidden(join(dirname(roomProgram()), 'call-server.js'), [], {
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    })
    const forget = (why: unknown) => {
      if (running !== child) return
      running = undefined
      child.kill()
      log(`The call server ended: ${why}`)
    }
    child.on('error', forget).on('exit', (code, signal) => forget(signal ?? code))
    child.on('message', (message: FromCallServer) => {
      if (message.type === 'ready') mediaPort = message.mediaPort
      else if (message.type === 'challenge') {
        tell(child, { ...message, type: 'proof', proof: prove(port, message.challenge) })
      } else void answer(child, message)
    })
    child.stderr?.on('data', (chunk) => log(`The call server says: ${String(chunk).trim()}`))
    child.send({ type: 'settings', keys, mediaPort } satisfies ToCallServer)
    return child
  }

  /** A room that can't say is about to end, and its call server with it. */
  async function answer(child: ChildProcess, { question, joiner }: Extract<FromCallServer, { type: 'question' }>) {
    try {
      const found = await askRoom({ name: MAY_HEAR_CALL, args: { ...joiner }, identity: NOBODY, isFromRoom: true })
      tell(child, { type: 'answer', question, mayHear: found === 'true' })
    } catch (error) {
      log(`The call server got no answer: ${error}`)
    }
  }

  door.on('connection', (socket) => {
    socket.on('error', () => socket.destroy())
    running ??= start()
    running.send({ type: 'connection' } satisfies ToCallServer, socket, (error) => error && socket.destroy())
  })
  return {
    port,
    settings: {
      LIVEKIT_URL: `ws://127.0.0.1:${port}`,
      LIVEKIT_API_KEY: keys.key,
      LIVEKIT_API_SECRET: keys.secret,
      LIVEKIT_ASKS_ROOM: '1',
    },
    close() {
      door.close()
      running?.removeAllListeners('exit').kill()
    },
  }
}

function tell(child: ChildProcess, message: ToCallServer): void {
  child.send(message, () => {})
}

async function openDoor({ place, ownPorts }: CallsOptions): Promise<Server> {
  const left = ownPorts.socketOf('calls')
  if (left) return listen(left)
  const door = await onFreePort((port) => listen({ port, host: '127.0.0.1' }), place)
  ownPorts.leave('calls', door)
  return door
}

async function listen(place: object): Promise<Server> {
  const server = createServer({ pauseOnConnect: true, noDelay: true })
  await once(server.listen(place), 'listening')
  return server
}
