import { dirname } from 'node:path'
import { messageOf } from '@varlo/protocol/messageOf'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import Database from 'libsql'
import { diskFull, RoomError } from '../RoomError'
import { SEPARATOR } from '../values/keys'

export const IN_MEMORY = ':memory:'

type Parameter = string | number

/** The one place that knows the SQLite binding. Whatever goes wrong in it leaves as a `RoomError`. */
export class Sqlite {
  private readonly database: Database.Database
  private readonly statements = new Map<string, Database.Statement>()
  // A full disk can end the transaction. A function may catch that and write on, and each write would then commit
  // by itself: so a fault fails every statement until `rollBack`.
  private fault: RoomError | undefined

  constructor(private readonly path: string) {
    this.database = this.translating(() => new Database(path))
    // The exclusive lock is what refuses a second host. The system lifts it when this process ends, however it ends.
    this.exec(`PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;
      PRAGMA temp_store = MEMORY; PRAGMA cache_size = -32000; PRAGMA wal_autocheckpoint = 2000;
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

  undoSavepoint(name: string): void {
    this.exec(`ROLLBACK TO ${name}; RELEASE ${name}`)
  }

  /** Ends the open transaction, if SQLite hasn't done so itself, and with it the fault that it met. */
  rollBack(): void {
    this.fault = undefined
    if (this.database.inTransaction) this.exec('ROLLBACK')
  }

  /** Reads the whole file. */
  checkForDamage(): void {
    const verdict = this.text('SELECT * FROM pragma_quick_check(1)')
    if (verdict !== 'ok') throw translate({ code: 'SQLITE_CORRUPT', verdict }, this.path)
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
      throw this.fault
    }
  }
}

function translate(cause: unknown, path: string): RoomError {
  const code = systemErrorCode(cause) ?? ''
  const folder = dirname(path)
  if (/^SQLITE_(BUSY|LOCKED)/.test(code)) {
    const sentence = `Another room is already running on ${folder}: use that one, or end it with \`varlo-room stop\`.`
    return new RoomError('already_running', sentence, { cause })
  }
  if (/^SQLITE_(CORRUPT|NOTADB)/.test(code)) {
    const sentence = `The room's database in ${folder} is damaged: put a backup of that folder in its place, or move the folder away to start an empty room.`
    return new RoomError('damaged', sentence, { cause })
  }
  if (/^SQLITE_(FULL|IOERR_WRITE)/.test(code)) return diskFull(folder, cause)
  const sentence = `The room can't use its database ${path} (${messageOf(cause)}): check the disk and the folder's permissions.`
  return new RoomError('no_access', sentence, { cause })
}
