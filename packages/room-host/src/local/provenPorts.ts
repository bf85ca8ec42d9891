import { hash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type LocalRoom, portsOf, readLocalRoom, usualDataFolder } from './dataFolder'

const noted = new Set<string>()

/** Keeps in mind that the room of that folder has proven itself at one port, which holds for all its ports. */
export function noteProven(dataFolder: string, port: number): void {
  if (noted.has(noteOf(dataFolder, port))) return
  const room = readLocalRoom(dataFolder)
  notePorts(dataFolder, room ? portsOf(room) : [port])
}

/** One file for each, since many programs write here at once. */
export function notePorts(dataFolder: string, ports: number[]): void {
  const notes = ports.map((port) => noteOf(dataFolder, port))
  try {
    mkdirSync(memoryFolder(), { recursive: true, mode: 0o700 })
    for (const note of notes) {
      noted.add(note)
      if (!existsSync(note)) writeFileSync(note, `${dataFolder}\n`, { mode: 0o600 })
    }
  } catch {
    // An agent's sandbox may forbid it, and others of this person's programs will note it.
  }
}

export function hasProven(dataFolder: string, port: number): boolean {
  return existsSync(noteOf(dataFolder, port))
}

/** This person's room that has the port now, as after its folder was moved: programs may not have been told where. */
export function roomNotedAt(port: number): LocalRoom | undefined {
  const notes = readdirSync(memoryFolder()).filter((name) => name.endsWith(`-${port}`))
  return notes
    .map((name) => readFileSync(join(memoryFolder(), name), 'utf8').trim())
    .filter(isOwnFolder)
    .map((folder) => readLocalRoom(folder))
    .find((room) => room && portsOf(room).includes(port))
}

/** Where anyone may write, another user can put a folder in the place of one that is gone. */
function isOwnFolder(path: string): boolean {
  const { uid } = statSync(path, { throwIfNoEntry: false }) ?? {}
  return uid !== undefined && uid === (process.getuid?.() ?? uid)
}

/** The file to delete once another room has that port. */
export function noteOf(dataFolder: string, port: number): string {
  return join(memoryFolder(), `${hash('sha256', dataFolder).slice(0, 32)}-${port}`)
}

/**
 * Not in the room's folder, which may be away, and not beside a client's sign-in, which a container may share: there
 * nobody could prove anything.
 */
function memoryFolder(): string {
  const { XDG_STATE_HOME } = process.env
  return XDG_STATE_HOME ? join(XDG_STATE_HOME, 'varlo-room') : `${usualDataFolder()}-ports`
}
