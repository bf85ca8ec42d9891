import { hash } from 'node:crypto'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { portsOf, readLocalRoom, usualDataFolder } from './dataFolder'

const noted = new Set<string>()

/**
 * Keeps in mind that the room of that folder has proven itself to one of this person's programs, which holds for all its
 * ports. One file for each, since many programs write here at once.
 */
export function noteProven(dataFolder: string, port: number): void {
  if (noted.has(noteFor(dataFolder, port))) return
  const room = readLocalRoom(dataFolder)
  const notes = (room ? portsOf(room) : [port]).map((one) => noteFor(dataFolder, one))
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
  return existsSync(noteFor(dataFolder, port))
}

function noteFor(dataFolder: string, port: number): string {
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
