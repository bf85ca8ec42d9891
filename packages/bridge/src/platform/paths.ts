import { createHash } from 'node:crypto'
import { homedir, tmpdir } from 'node:os'
import { join, posix, sep } from 'node:path'
import type { Platform } from './environment'

// A Unix socket's path may have about 104 bytes on macOS and 108 on Linux.
const SOCKET_PATH_BYTES_MAX = 100

/** The same home always gives the same path: that is how every program finds the running bridge. */
export function socketPathFor(home: string, platform: Platform = process.platform): string {
  const digestName = () => `varlo-bridge-${createHash('sha256').update(home).digest('hex').slice(0, 12)}`
  if (platform === 'win32') return `\\\\.\\pipe\\${digestName()}`
  const inHome = posix.join(home, 'bridge.sock')
  return Buffer.byteLength(inHome) <= SOCKET_PATH_BYTES_MAX ? inHome : join(tmpdir(), `${digestName()}.sock`)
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
