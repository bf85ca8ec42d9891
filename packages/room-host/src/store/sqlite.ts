import { randomUUID } from 'node:crypto'
import { closeSync, openSync, statSync, unlinkSync, writeSync } from 'node:fs'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'
import { messageOf } from '@varlo/protocol/messageOf'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import Database from 'libsql'
import { damagedRoom, diskFull, isDiskFull, RoomError } from '../RoomError'
import { SEPARATOR } from '../values/keys'

export const IN_MEMORY = ':memory:'

const CHECKPOINT_PAGES = 2000
const PROBE_BYTES = 65_536
const CHECK = 'SELECT * FROM pragma_quick_check(1)'

type Parameter = string | number

/** The one place that knows the SQLite binding. Whatever goes wrong in it leaves as a `RoomError`. */
export class Sqlite {
  private readonly database: Database.Database
  private readonly statements = new Map<string, Database.Statement>()
  // A full disk can end the transaction. A function may catch that and write on, and each write would then commit
  // by itself: so a fault fails every statement until `rollBack`.
  private fault: RoomError | undefined
  private isHeld = false
  private isWaiting = true
  /**
   * Told when the disk failed or the database reads as damaged. SQLite's own memory may have been spoiled by the same
   * fault, so only whoever opens the file anew can tell what is true.
   */
  onDoubt: (fault: RoomError) => void = () => {}

  constructor(private readonly path: string) {
    this.database = this.translating(() => new Database(path))
    // The exclusive lock is what refuses a second host. The system lifts it when this process ends, however it ends.
    this.exec(`PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;
      PRAGMA temp_store = MEMORY; PRAGMA cache_size = -32000; PRAGMA wal_autocheckpoint = ${CHECKPOINT_PAGES};
      PRAGMA journal_size_limit = 16000000`)
  }

  exec(sql: string): void {
    this.translating(() => this.database.exec(sql))
  }

  /** Answers the number of the row that was inserted last. */
  run(sql: string, ...parameters: Parameter[]): number {
    return this.translating(() => Number(this.prepared(sql).run(parameters).lastInsertRowid))
  }

  text(sql: string, ...parameters: Parameter[]): string | undefined {
    const row = this.translating(() => this.prepared(sql).get(parameters))
    return Array.isArray(row) && row[0] !== null ? String(row[0]) : undefined
  }

  /**
   * The rows of a query that selects `key` and `value`. They come joined as one text: the binding's own row
   * iterator takes twice as long, and holds memory of its own until the garbage collector happens to run.
   */
  pairs(sql: string, ...parameters: Parameter[]): [key: string, value: string][] {
    const joined = this.text(`SELECT group_concat(key || char(3) || value, char(3)) FROM (${sql})`, ...parameters)
    const parts = joined?.split(SEPARATOR) ?? []
    const pairs: [string, string][] = []
    for (let at = 0; at < parts.length; at += 2) pairs.push([parts[at] ?? '', parts[at + 1] ?? ''])
    return pairs
  }

  /** For a query that selects nothing but `key`, which may also be several numbers with commas between them. */
  numbers(sql: string, ...parameters: Parameter[]): number[] {
    return JSON.parse(`[${this.text(`SELECT group_concat(key) FROM (${sql})`, ...parameters) ?? ''}]`)
  }

  undoSavepoint(name: string): void {
    this.exec(`ROLLBACK TO ${name}; RELEASE ${name}`)
  }

  /** Ends the open transaction, if SQLite hasn't done so itself, and with it the fault that it met. */
  rollBack(): void {
    this.fault = undefined
    if (this.database.inTransaction) this.exec('ROLLBACK')
  }

  /** From now on commits wait in the log beside the file, which is whole and stays as it is. */
  holdFile(): void {
    this.exec('PRAGMA wal_checkpoint(TRUNCATE); PRAGMA wal_autocheckpoint = 0')
    this.isHeld = true
  }

  releaseFile(): void {
    this.isHeld = false
    this.exec(`PRAGMA wal_autocheckpoint = ${CHECKPOINT_PAGES}`)
  }

  /** Whether the commits that follow are to be on the disk when they return. Not for the middle of a transaction. */
  waitForDisk(isWaiting: boolean): void {
    if (isWaiting !== this.isWaiting) this.exec(`PRAGMA synchronous = ${isWaiting ? 'FULL' : 'NORMAL'}`)
    this.isWaiting = isWaiting
  }

  /** Puts the number into the file's header, where a program that only reads the file finds it. */
  mark(number: number): void {
    if (!this.isHeld) this.exec(`PRAGMA user_version = ${number}; PRAGMA wal_checkpoint(TRUNCATE)`)
  }

  /** Reads the whole file. */
  checkForDamage(): void {
    requireSound(this.text(CHECK), this.path)
  }

  close(): void {
    // The binding keeps the file open for as long as a statement lives, so closing alone leaves the log unmerged.
    this.exec('PRAGMA wal_checkpoint(TRUNCATE)')
    this.statements.clear()
    this.database.close()
  }

  private prepared(sql: string): Database.Statement {
    let statement = this.statements.get(sql)
    if (!statement) {
      statement = this.database.prepare(sql)
      if (sql.startsWith('SELECT')) statement.raw()
      this.statements.set(sql, statement)
    }
    return statement
  }

  private translating<T>(work: () => T): T {
    if (this.fault) throw this.fault
    try {
      return work()
    } catch (cause) {
      // The binding doesn't reset a statement that failed: kept, it would fail every later use.
      this.statements.clear()
      this.fault = translate(cause, this.path)
      if (/^(damaged|disk_failed)$/.test(this.fault.code)) this.onDoubt(this.fault)
      throw this.fault
    }
  }
}

/** Reads the whole of a file that nobody writes into. Its log and its lock are passed by. */
export function checkUnusedFile(path: string): void {
  try {
    const database = new Database(`${pathToFileURL(path)}?immutable=1`)
    requireSound(Object.values(Object(database.prepare(CHECK).get([])))[0], path)
  } catch (cause) {
    throw cause instanceof RoomError ? cause : translate(cause, path)
  }
}

function requireSound(verdict: unknown, path: string): void {
  if (verdict !== 'ok') throw damagedDatabase(path, verdict)
}

function translate(cause: unknown, path: string): RoomError {
  const code = systemErrorCode(cause) ?? ''
  const folder = dirname(path)
  if (/^SQLITE_(BUSY|LOCKED)/.test(code)) {
    const sentence = `Another room is already running on ${folder}: use that one, or end it with \`npx varlo-room stop\`.`
    return new RoomError('already_running', sentence, { cause })
  }
  if (/^SQLITE_(CORRUPT|NOTADB)/.test(code)) return damagedDatabase(path, cause)
  if (code === 'SQLITE_FULL' || (/^SQLITE_IOERR/.test(code) && isFullFor(path))) return diskFull(folder, cause)
  if (/^SQLITE_IOERR/.test(code)) {
    const sentence = `The disk that holds ${folder} failed (${messageOf(cause)}): check it and try again.`
    return new RoomError('disk_failed', sentence, { cause })
  }
  const sentence = `The room can't use its database ${path} (${messageOf(cause)}): check the disk and the folder's permissions.`
  return new RoomError('no_access', sentence, { cause })
}

export function damagedDatabase(path: string, cause?: unknown): RoomError {
  return damagedRoom(dirname(path), "its database can't be read", cause)
}

/** SQLite calls every failed write the same, so this tries one of its own, as far into a file as the log's end is. */
function isFullFor(path: string): boolean {
  try {
    const logBytes = statSync(`${path}-wal`, { throwIfNoEntry: false })?.size ?? 0
    const probe = `${path}-${randomUUID()}`
    const descriptor = openSync(probe, 'wx', 0o600)
    try {
      unlinkSync(probe)
      writeSync(descriptor, Buffer.alloc(PROBE_BYTES), 0, PROBE_BYTES, logBytes)
    } finally {
      closeSync(descriptor)
    }
    return false
  } catch (error) {
    return isDiskFull(error)
  }
}
