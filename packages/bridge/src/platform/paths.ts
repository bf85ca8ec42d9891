import { createHash } from 'node:crypto'
import { homedir, tmpdir } from 'node:os'
import { join, posix, sep } from 'node:path'
import type { Platform } from './environment'
import { newPipe, notedPipe, pipeNoteFile } from './pipes'

// A Unix socket's path may have about 104 bytes on macOS and 108 on Linux.
const SOCKET_PATH_BYTES_MAX = 100

/** Where the running bridge listens: every program finds it by its home. Without one, nobody listens there. */
export function socketPathFor(home: string, platform: Platform = process.platform): string {
  if (platform === 'win32') return notedPipe(pipeNoteFile(home)) ?? newPipe()
  const inHome = posix.join(home, 'bridge.sock')
  if (Buffer.byteLength(inHome) <= SOCKET_PATH_BYTES_MAX) return inHome
  return join(tmpdir(), `varlo-bridge-${createHash('sha256').update(home).digest('hex').slice(0, 12)}.sock`)
}

export function isNamedPipe(socketPath: string): boolean {
  return socketPath.startsWith('\\\\.\\pipe\\')
}

/** A folder comes from the room as someone typed it, and no shell stands in between to expand its `~`. */
export function expandHome(folder?: string, home = homedir()): string | undefined {
  if (folder === '~') return home
  return folder && /^~[/\\]/.test(folder) ? join(home, folder.slice(2)) : folder
}

/** As people write a folder, and `expandHome` reads it. */
export function shortenHome(folder: string, home = homedir()): string {
  return folder === home || folder.startsWith(home + sep) ? `~${folder.slice(home.length)}` : folder
}
