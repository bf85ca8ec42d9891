import { randomInt } from 'node:crypto'
import { closeSync, existsSync, fstatSync, openSync, readSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { DATABASE_FILE, KEY_FILES } from '../local/dataFolder'
import { BEAT_MS } from './hostMessages'

const HEADER_BYTES = 100
const HEADER_START = 'SQLite format 3\0'
const COUNT_LIMIT = 2 ** 11
const SESSION_LIMIT = 2 ** 20
const MOST_BEATS_AWAY = 4
const BEATS_AT_REST = 8
const BACK_WAIT_MS = 60_000

/**
 * The number by which a host marks the database that it has open. It rises while the host runs, so that even a copy
 * made since the host's start is known for one.
 */
export function newMark(): number {
  return randomInt(1, SESSION_LIMIT) * COUNT_LIMIT
}

export function nextMark(mark: number): number {
  return sessionOf(mark + 1) === sessionOf(mark) ? mark + 1 : mark
}

function sessionOf(mark: number): number {
  return Math.floor(mark / COUNT_LIMIT)
}

/**
 * Tells whether the room's database is still the one that its host has open. People put backups in place of it while
 * the room runs, and a disk may be away. Only another process may look: closing the file would lift the host's lock.
 */
export class DatabaseFile {
  private readonly path: string
  private opened: { ino: number; logIno: number | undefined; mark: number | undefined } | undefined
  private beatsAway = 0
  private disk: number | undefined

  constructor(private readonly dataFolder: string) {
    this.path = join(dataFolder, DATABASE_FILE)
  }

  /** A full disk takes no mark. */
  noteOpened(mark: number | undefined): void {
    this.opened = { ino: readHeader(this.path)?.ino ?? 0, logIno: this.logIno, mark }
    this.beatsAway = 0
    this.disk = diskOf(this.dataFolder)
  }

  /** To be asked at every beat. */
  get isLost(): boolean {
    const header = readHeader(this.path)
    if (!header) return ++this.beatsAway >= MOST_BEATS_AWAY
    this.beatsAway = 0
    return !this.isOurs(header)
  }

  /**
   * Waits until a host can start on what is there, and answers whether it can. A disk may be away for as long as it
   * likes; a folder that was deleted or moved isn't waited for.
   */
  async isBack(stop: AbortSignal): Promise<boolean> {
    let beatsAtRest = 0
    let before = ''
    for (let deadline = Date.now() + BACK_WAIT_MS; Date.now() < deadline && !stop.aborted; await sleep(BEAT_MS)) {
      const header = readHeader(this.path)
      if (!header) {
        if (diskOf(this.dataFolder) !== this.disk) deadline = Date.now() + BACK_WAIT_MS
        continue
      }
      if (this.isOurs(header)) return true
      const state = `${header.ino} ${header.size} ${header.changedAt}`
      // A large copy takes its time.
      if (state !== before) deadline = Date.now() + BACK_WAIT_MS
      beatsAtRest = state === before && header.isWhole && this.hasKeys ? beatsAtRest + 1 : 0
      before = state
      if (beatsAtRest < BEATS_AT_REST) continue
      // SQLite would write the old file's last changes into the new one.
      if (this.logIno === this.opened?.logIno) rmSync(this.logPath, { force: true })
      return true
    }
    return false
  }

  private isOurs({ ino, mark }: Header): boolean {
    const { opened } = this
    if (ino !== opened?.ino) return false
    if (opened.mark === undefined) return true
    const isOurMark = sessionOf(mark) === sessionOf(opened.mark) && mark >= opened.mark
    if (isOurMark) opened.mark = mark
    return isOurMark
  }

  private get hasKeys(): boolean {
    return KEY_FILES.every((name) => existsSync(join(this.dataFolder, name)))
  }

  private get logPath(): string {
    return `${this.path}-wal`
  }

  private get logIno(): number | undefined {
    return statSync(this.logPath, { throwIfNoEntry: false })?.ino
  }
}

/** Of a folder that isn't there, the disk on which it would be. Nothing while that can't be read. */
function diskOf(path: string): number | undefined {
  try {
    return statSync(path).dev
  } catch (error) {
    const parent = dirname(path)
    return systemErrorCode(error) === 'ENOENT' && parent !== path ? diskOf(parent) : undefined
  }
}

interface Header {
  ino: number
  size: number
  changedAt: number
  mark: number
  /** A copy that is still being written is shorter than it says. */
  isWhole: boolean
}

/** Nothing while there is no readable database. */
function readHeader(path: string): Header | undefined {
  let descriptor: number | undefined
  try {
    descriptor = openSync(path, 'r')
    const bytes = Buffer.alloc(HEADER_BYTES)
    readSync(descriptor, bytes, 0, HEADER_BYTES, 0)
    if (bytes.toString('latin1', 0, HEADER_START.length) !== HEADER_START) return undefined
    const { ino, size, mtimeMs: changedAt } = fstatSync(descriptor)
    const pageBytes = bytes.readUInt16BE(16) === 1 ? 65_536 : bytes.readUInt16BE(16)
    return { ino, size, changedAt, mark: bytes.readUInt32BE(60), isWhole: size >= bytes.readUInt32BE(28) * pageBytes }
  } catch {
    return undefined
  } finally {
    if (descriptor !== undefined) closeSync(descriptor)
  }
}
