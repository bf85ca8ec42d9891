import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'

const MAX_SOCKET_PATH_BYTES = 100

/** The listening server of the first launch; nothing for a later one, whose arguments went to the first. */
export async function claimInstanceSocket(
  dataFolder: string,
  args: string[],
  onSecondLaunch: (args: string[]) => void,
): Promise<Server | undefined> {
  const path = socketPath(dataFolder)
  for (;;) {
    const server = await listen(path, onSecondLaunch)
    if (server) return server
    if (await handOver(path, args)) return undefined
    await rm(path, { force: true })
  }
}

function socketPath(dataFolder: string): string {
  const name = `varlo-app-${createHash('sha256').update(dataFolder).digest('hex').slice(0, 12)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const path = join(dataFolder, 'instance.sock')
  return Buffer.byteLength(path) <= MAX_SOCKET_PATH_BYTES ? path : join(tmpdir(), `${name}.sock`)
}

async function listen(path: string, onSecondLaunch: (args: string[]) => void): Promise<Server | undefined> {
  const server = createServer((connection) => {
    let text = ''
    connection.setEncoding('utf8').on('error', () => {})
    connection.on('data', (chunk) => {
      text += chunk
    })
    connection.on('end', () => onSecondLaunch(text.split('\0')))
  })
  try {
    await once(server.listen(path), 'listening')
    return server
  } catch (error) {
    if (systemErrorCode(error) === 'EADDRINUSE') return undefined
    throw error
  }
}

/** Only a socket that refuses is left over from a killed launch: a busy first instance is merely slow. */
async function handOver(path: string, args: string[]): Promise<boolean> {
  const connection = connect(path)
  try {
    await once(connection.end(args.join('\0')), 'finish')
    return true
  } catch (error) {
    if (['ECONNREFUSED', 'ENOENT'].includes(systemErrorCode(error) ?? '')) return false
    throw error
  } finally {
    connection.destroy()
  }
}
