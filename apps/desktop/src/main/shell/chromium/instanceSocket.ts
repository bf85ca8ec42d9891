import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { withFileLock } from '@varlo/protocol/node/fileLocks'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'

const MAX_SOCKET_PATH_BYTES = 100
const QUITTING = 'quitting'

type TakeLaunch = (args: string[]) => boolean

/** True for the first launch, which keeps the socket until its process ends. A later one's arguments went to the first. */
export async function claimInstanceSocket(
  dataFolder: string,
  args: string[],
  onSecondLaunch: TakeLaunch,
): Promise<boolean> {
  const path = socketPath(dataFolder)
  for (;;) {
    // Else two launches that both find a killed one's socket could remove each other's.
    const first = await withFileLock(join(dataFolder, 'instance'), () => listenOrConnect(path, onSecondLaunch))
    if (!first) return true
    if (await handOver(first, args)) return false
  }
}

function socketPath(dataFolder: string): string {
  const name = `varlo-app-${createHash('sha256').update(dataFolder).digest('hex').slice(0, 12)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const path = join(dataFolder, 'instance.sock')
  return Buffer.byteLength(path) <= MAX_SOCKET_PATH_BYTES ? path : join(tmpdir(), `${name}.sock`)
}

/** Answers the connection to another launch, if one listens. */
async function listenOrConnect(path: string, onSecondLaunch: TakeLaunch): Promise<Socket | undefined> {
  while (!(await listen(path, onSecondLaunch))) {
    const first = connect(path).on('error', () => {})
    try {
      await once(first, 'connect')
      return first
    } catch (error) {
      // Only a socket that refuses is left over from a launch that has ended: a busy one is merely slow.
      if (!['ECONNREFUSED', 'ENOENT'].includes(systemErrorCode(error) ?? '')) throw error
      await rm(path, { force: true })
    }
  }
  return undefined
}

async function listen(path: string, onSecondLaunch: TakeLaunch): Promise<boolean> {
  const server = createServer({ allowHalfOpen: true }, (connection) => {
    let given = ''
    connection.setEncoding('utf8').on('error', () => {})
    connection.on('data', (chunk) => {
      given += chunk
    })
    connection.on('end', () => {
      // A launch that comes during a quit waits for the end of this process.
      if (onSecondLaunch(given.split('\0'))) connection.end()
      else connection.write(QUITTING)
    })
  })
  try {
    await once(server.listen(path), 'listening')
    return true
  } catch (error) {
    if (systemErrorCode(error) === 'EADDRINUSE') return false
    throw error
  }
}

/** False when the first launch was quitting, and has quit by now. */
async function handOver(first: Socket, args: string[]): Promise<boolean> {
  first.end(args.join('\0'))
  const answer = await text(first).catch(() => QUITTING)
  return answer !== QUITTING
}
