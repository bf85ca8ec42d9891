// Every hook call of an agent loads this file, so it imports next to nothing.
import { lstatSync } from 'node:fs'
import { connect } from 'node:net'
import { isRecord } from '@varlo/protocol/isRecord'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { LocalRequestError } from './localErrors'

export const LOCAL_TIMEOUT_MS = 600_000
const PROBE_TIMEOUT_MS = 5000

const IN_SHARED_FOLDER = /\/varlo-(bridge|app)-[0-9a-f]{12}\.sock$/

export type LocalRequest = { type: string; [field: string]: unknown }

/**
 * One request to the running bridge. Its refusal arrives as a `LocalRequestError`, a failed connection as the system's
 * own error. A `timeoutMs` of 0 waits for good.
 */
export function localRequest(
  socketPath: string,
  request: LocalRequest,
  { timeoutMs = LOCAL_TIMEOUT_MS, maxLength = Infinity }: { timeoutMs?: number; maxLength?: number } = {},
): Promise<unknown> {
  const answerLine = new Promise<string>((resolve, reject) => {
    if (isForeignSocket(socketPath)) {
      throw Object.assign(new Error(`${socketPath} belongs to another user.`), { code: 'ENOENT' })
    }
    const socket = connect(socketPath, () => socket.write(`${JSON.stringify(request)}\n`))
    let received = ''
    socket.setEncoding('utf8')
    socket.setTimeout(timeoutMs, () => socket.destroy(new Error('Local bridge request timed out')))
    socket.on('data', (text: string) => {
      received += text
      if (received.length > maxLength) socket.destroy(new Error('Local bridge answer too large'))
      if (socket.destroyed || !text.includes('\n')) return
      resolve(received.slice(0, received.indexOf('\n')))
      socket.destroy()
    })
    socket.on('error', reject)
    socket.on('close', () => reject(new Error('Bridge closed the request')))
  })
  return answerLine.then(readAnswer)
}

/** Any failure but these two means that something holds the socket. */
export function isNobodyListening(error: unknown): boolean {
  const code = systemErrorCode(error)
  return code === 'ENOENT' || code === 'ECONNREFUSED'
}

export async function bridgeRunning(socketPath: string): Promise<boolean> {
  try {
    await localRequest(socketPath, { type: 'probe' }, { timeoutMs: PROBE_TIMEOUT_MS })
    return true
  } catch (error) {
    return !isNobodyListening(error)
  }
}

/** Anyone can put a socket under our name into the shared temporary folder, and would be told our secrets. */
export function isForeignSocket(socketPath: string, uid = process.getuid?.()): boolean {
  if (uid === undefined || uid === 0 || !IN_SHARED_FOLDER.test(socketPath)) return false
  return (lstatSync(socketPath, { throwIfNoEntry: false })?.uid ?? uid) !== uid
}

function readAnswer(line: string): unknown {
  const answer: unknown = JSON.parse(line)
  if (!isRecord(answer)) return undefined
  if (answer.error) throw new LocalRequestError(String(answer.error))
  return answer.result
}
