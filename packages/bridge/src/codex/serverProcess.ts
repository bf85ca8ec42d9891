import type { ChildProcess } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { lstat, mkdir, rm } from 'node:fs/promises'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { waitAtMost } from '@varlo/protocol/waitAtMost'
import { signalGroup } from '../terminals/processGroups'

const LOOK_MS = 50
export const STOP_WAIT_MS = 3000

export function socketName(terminalId: string): string {
  return `${createHash('sha256').update(terminalId).digest('hex').slice(0, 16)}.sock`
}

/** A free path for the socket of a terminal's server. Such paths must be short, so it isn't in the bridge home. */
export async function freeSocketPath(terminalId: string): Promise<string> {
  const socket = join(await socketFolder(), socketName(terminalId))
  await rm(socket, { force: true })
  return socket
}

export async function serverReady(socket: string, server: ChildProcess, waitMs: number): Promise<boolean> {
  for (const end = Date.now() + waitMs; isRunning(server) && Date.now() < end; await sleep(LOOK_MS)) {
    if (await takesConnections(socket)) return true
  }
  return false
}

/** Ends its whole process group: what `codex` starts is itself only a launcher of the real program. */
export async function stopServer(server: ChildProcess | undefined): Promise<void> {
  if (!server?.pid || !isRunning(server)) return
  signalGroup(server.pid, 'SIGTERM')
  await waitAtMost(once(server, 'exit'), STOP_WAIT_MS)
  signalGroup(server.pid, 'SIGKILL')
}

/** Whoever reaches the socket drives the session. */
async function socketFolder(): Promise<string> {
  const uid = process.getuid?.()
  const folder = join(tmpdir(), `varlo-codex-${uid ?? 'user'}`)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const facts = await lstat(folder)
  if (facts.isDirectory() && facts.uid === (uid ?? facts.uid) && (facts.mode & 0o077) === 0) return folder
  throw new Error(`${folder} isn't a private folder of this user's.`)
}

/** The socket's file is there a moment before anybody listens on it. */
function takesConnections(path: string): Promise<boolean> {
  const socket = connect(path)
  return once(socket, 'connect')
    .then(
      () => true,
      () => false,
    )
    .finally(() => socket.destroy())
}

function isRunning({ pid, exitCode, signalCode }: ChildProcess): boolean {
  return pid !== undefined && exitCode === null && signalCode === null
}
