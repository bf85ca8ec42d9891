import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { isForeignSocket } from '@varlo/bridge/local/localClient'
import { newPipe, notedPipe, pipeNote } from '@varlo/bridge/platform/pipes'
import { withFileLock } from '@varlo/protocol/node/fileLocks'
import { replaceFile } from '@varlo/protocol/node/replaceFile'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'

const MAX_SOCKET_PATH_BYTES = 100
const QUITTING = 'quitting'
/** A named pipe can't be closed for writing alone, so the arguments end with this. */
const END = '\0\n'

type TakeLaunch = (args: string[]) => boolean

/** True for the first launch, which keeps the socket until its process ends. A later one's arguments went to the first. */
export async function claimInstanceSocket(
  dataFolder: string,
  args: string[],
  onSecondLaunch: TakeLaunch,
): Promise<boolean> {
  for (;;) {
    // Else two launches that both find a killed one's socket could remove each other's.
    const first = await withFileLock(join(dataFolder, 'instance'), () =>
      process.platform === 'win32'
        ? listenOrConnectByNote(join(dataFolder, 'instance.pipe'), onSecondLaunch)
        : listenOrConnect(socketPath(dataFolder), onSecondLaunch),
    )
    if (!first) return true
    if (await handOver(first, args)) return false
  }
}

function socketPath(dataFolder: string): string {
  const path = join(dataFolder, 'instance.sock')
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH_BYTES) return path
  return join(tmpdir(), `varlo-app-${createHash('sha256').update(dataFolder).digest('hex').slice(0, 12)}.sock`)
}

/** Answers the connection to another launch, if one listens. */
async function listenOrConnect(path: string, onSecondLaunch: TakeLaunch): Promise<Socket | undefined> {
  while (!(await listen(path, onSecondLaunch))) {
    const first = await connectTo(path)
    if (first) return first
    await rm(path, { force: true })
  }
  return undefined
}

/** The same on Windows, where the note tells where the first launch listens. */
async function listenOrConnectByNote(note: string, onSecondLaunch: TakeLaunch): Promise<Socket | undefined> {
  const noted = notedPipe(note)
  const first = noted && (await connectTo(noted))
  if (first) return first
  const pipe = newPipe('app')
  await listen(pipe, onSecondLaunch)
  await replaceFile(note, pipeNote(pipe), 0o600)
  return undefined
}

async function connectTo(path: string): Promise<Socket | undefined> {
  if (isForeignSocket(path)) throw new Error(`${path} belongs to another user, so the app can't open.`)
  const first = connect(path).on('error', () => {})
  try {
    await once(first, 'connect')
    return first
  } catch (error) {
    // Only a socket that refuses is left over from a launch that has ended: a busy one is merely slow.
    if (['ECONNREFUSED', 'ENOENT'].includes(systemErrorCode(error) ?? '')) return undefined
    throw error
  }
}

async function listen(path: string, onSecondLaunch: TakeLaunch): Promise<boolean> {
  const server = createServer({ allowHalfOpen: true }, (connection) => {
    const answer = (args: string[]) => {
      // A launch that comes during a quit waits for the end of this process.
      if (onSecondLaunch(args)) connection.end()
      else connection.write(QUITTING)
    }
    connection.on('error', () => {})
    void readLaunch(connection).then(answer, () => {})
  })
  try {
    await once(server.listen(path), 'listening')
    return true
  } catch (error) {
    if (systemErrorCode(error) === 'EADDRINUSE') return false
    throw error
  }
}

async function readLaunch(connection: Socket): Promise<string[]> {
  let given = ''
  for await (const chunk of connection.setEncoding('utf8').iterator({ destroyOnReturn: false })) {
    given += chunk
    if (given.endsWith(END)) break
  }
  connection.resume()
  // A launch of an earlier release closes its side instead.
  return given.replace(END, '').split('\0')
}

/** False when the first launch was quitting, and has quit by now. */
async function handOver(first: Socket, args: string[]): Promise<boolean> {
  const launch = args.join('\0') + END
  if (process.platform === 'win32') first.write(launch)
  else first.end(launch)
  const answer = await text(first).catch(() => QUITTING)
  return answer !== QUITTING
}
