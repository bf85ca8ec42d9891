import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isRecord } from '@varlo/protocol/isRecord'
import { sameTerminal, type TerminalEntry } from './shellRecord'

const FILE_NAME = /^(S-[\d-]+)\.\d+-\d+\.json$/

/** The console hosts of one bridge process, kept for the next bridge in case this one dies. */
interface BridgeRecord {
  v: 2
  user: string
  pid: number
  startedAt: number
  terminals: TerminalEntry[]
}

export interface OtherRecord {
  file: string
  record: BridgeRecord
}

/** Nothing here fails outward: without its record a console host merely stays. */
export class ConsoleRecords {
  private readonly own: BridgeRecord

  constructor(
    private readonly folder: string,
    user: string,
    pid = process.pid,
    startedAt = Math.round(performance.timeOrigin),
  ) {
    this.own = { v: 2, user, pid, startedAt, terminals: [] }
  }

  get fileName(): string {
    return `${this.own.user}.${this.own.pid}-${this.own.startedAt}.json`
  }

  add(terminal: TerminalEntry): void {
    if (this.own.terminals.some((known) => sameTerminal(known, terminal))) return
    this.own.terminals.push(terminal)
    writeRecord(join(this.folder, this.fileName), this.own)
  }

  remove(terminal: TerminalEntry): void {
    if (takeOut(this.own, terminal)) writeRecord(join(this.folder, this.fileName), this.own)
  }

  /** Those of this account's other bridges. */
  others(): OtherRecord[] {
    const { user } = this.own
    const names = unlessItFails(() => readdirSync(this.folder)) ?? []
    return names.flatMap((name) => {
      if (FILE_NAME.exec(name)?.[1] !== user || name === this.fileName) return []
      const file = join(this.folder, name)
      const saved: unknown = unlessItFails(() => JSON.parse(readFileSync(file, 'utf8')))
      return isBridgeRecord(saved) && saved.user === user ? [{ file, record: saved }] : []
    })
  }

  drop({ file, record }: OtherRecord, terminal: TerminalEntry): void {
    if (takeOut(record, terminal) && existsSync(file)) writeRecord(file, record)
  }
}

function takeOut(record: BridgeRecord, terminal: TerminalEntry): boolean {
  const before = record.terminals.length
  record.terminals = record.terminals.filter((known) => !sameTerminal(known, terminal))
  return record.terminals.length < before
}

/** At once, since the bridge may be on its way out. */
function writeRecord(file: string, record: BridgeRecord): void {
  unlessItFails(() => {
    if (record.terminals.length === 0) return rmSync(file, { force: true })
    const temporary = `${file}.${process.pid}.tmp`
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    writeFileSync(temporary, JSON.stringify(record), { mode: 0o600 })
    renameSync(temporary, file)
  })
}

/** An entry's values become words of a holder's request, so each must be a number and nothing more. */
function isBridgeRecord(value: unknown): value is BridgeRecord {
  if (!isRecord(value) || value.v !== 2 || !Number.isInteger(value.pid)) return false
  return Array.isArray(value.terminals) && value.terminals.every(isTerminalEntry)
}

function isTerminalEntry(value: unknown): boolean {
  if (!isRecord(value) || !isRecord(value.conhost)) return false
  const { pid, created } = value.conhost
  const numbers = [value.pid, value.spawnStarted, value.spawnEnded, pid]
  return numbers.every(Number.isInteger) && typeof created === 'string' && /^\d+$/.test(created)
}

function unlessItFails<T>(work: () => T): T | undefined {
  try {
    return work()
  } catch {
    return undefined
  }
}
