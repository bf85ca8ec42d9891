/*
 * Keeps documents as JSON text in SQLite, along with one entry per document and index whose key is
 * made from the indexed fields. Reads go through the entries: a lookup by id is an exact key, an
 * ordered scan is a span of keys. A write changes the document row first and then moves its
 * entries, and hands back the keys that it touched. Opening a store creates the layout and applies
 * the schema changes in one transaction, so a failure leaves the database as it was.
 */
import { type Document, fieldAt } from '../values/json'
import { keyOf } from '../values/keys'
import { Catalog, type Index, type Table } from './catalog'
import type { Schema } from './schema'
import { applySchemaChanges, type OnProgress } from './schemaChanges'
import { type Searchable, updateSearchIndex } from './search'
import type { Sqlite } from './sqlite'

/**
 * This runs at each opening, so every statement has to tolerate a table that is already there. The
 * primary key of `entries` lets a key occur once per index, so an index whose keys could coincide
 * for two documents would make the insert fail.
 */
const LAYOUT = `
  CREATE TABLE IF NOT EXISTS documents (number INTEGER PRIMARY KEY, json TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS entries (index_number INTEGER NOT NULL, key TEXT NOT NULL, document INTEGER NOT NULL,
    PRIMARY KEY (index_number, key)) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS tables (number INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE, validator TEXT);
  CREATE TABLE IF NOT EXISTS indexes (number INTEGER PRIMARY KEY, name TEXT NOT NULL, definition TEXT NOT NULL UNIQUE);
  CREATE TABLE IF NOT EXISTS answers (request TEXT NOT NULL UNIQUE, answered_at INTEGER NOT NULL, answer TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS settings (name TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID`

/**
 * SQLite keeps the order of a CROSS JOIN, so it walks the entries by key and looks up each
 * document by its number. The index number is the first parameter, before those that a query
 * appends.
 */
const ENTRIES = 'entries CROSS JOIN documents ON documents.number = document WHERE index_number = ?'

// A double holds today's milliseconds to about a quarter of this.
const CREATION_STEP_MS = 2 ** -10
const CLOCK_SET_BACK_MS = 60_000

/** The keys from `from` on and before `to`. */
export type KeyRange = { from: string; to: string }
export type Order = 'asc' | 'desc'
/**
 * `row` is the document's `number` in `documents`, which its index entries point to.
 */
export type Stored = { row: number; document: Document }

/** A key that a write touched, field by field; of a search index, the texts. */
export type WrittenKey = { indexNumber: number; parts: string[]; texts?: Searchable[] }

/** Documents and their index entries. It checks nothing: that is the transaction's work. */
export class Store {
  readonly catalog: Catalog
  lastCreationTime: number

  constructor(
    readonly sqlite: Sqlite,
    schema: Schema,
    onProgress: OnProgress = () => {},
  ) {
    // IMMEDIATE takes the write lock now, not at the first write, so no other connection can write
    // between the steps below.
    this.sqlite.exec('BEGIN IMMEDIATE')
    try {
      this.sqlite.exec(LAYOUT)
      this.catalog = new Catalog(this.sqlite, schema)
      applySchemaChanges(this, onProgress)
      this.sqlite.exec('COMMIT')
    } finally {
      // Reached after a successful COMMIT too, when no transaction is open any more.
      this.sqlite.rollBack()
    }
    // A new row gets the highest number plus one, so this is the latest inserted document that
    // still exists. An empty database starts from 0.
    const newest = this.sqlite.text('SELECT json FROM documents ORDER BY number DESC LIMIT 1')
    this.lastCreationTime = newest ? parseDocument(newest)._creationTime : 0
  }

  /**
   * With the last time at 80,000, a clock at 80,000 gives 80,000 plus one step, and one at 90,000
   * gives 90,000. A clock at 30,000 is within the minute's tolerance of 60,000 for a last time up
   * to about 90,000, so the time still rises from 80,000; had the last been 100,000, it would
   * start again at 30,000.
   */
  nextCreationTime(now: number): number {
    const next = this.lastCreationTime + CREATION_STEP_MS
    // It rises, unless the clock was wrong and has been set right.
    this.lastCreationTime = next > now + CLOCK_SET_BACK_MS ? now : Math.max(now, next)
    return this.lastCreationTime
  }

  find(table: Table, id: string): { row: number; json: string } | undefined {
    // Both columns come back as one text, such as `12{"_id":…}`. The number has only digits, so
    // the first brace is where the JSON starts.
    const sql = `SELECT document || json FROM ${ENTRIES} AND key = ?`
    const found = this.sqlite.text(sql, table.byId.number, keyOf(id))
    if (found === undefined) return undefined
    const jsonStart = found.indexOf('{')
    return { row: Number(found.slice(0, jsonStart)), json: found.slice(jsonStart) }
  }

  jsonAt(row: number): string | undefined {
    return this.sqlite.text('SELECT json FROM documents WHERE number = ?', row)
  }

  range(index: Index, { from, to }: KeyRange, order: Order, limit: number): [key: string, json: string][] {
    // `order` goes into the SQL as text, because a direction can't be a bound parameter. It must
    // stay one of the two words of its type.
    const sql = `SELECT key, json AS value FROM ${ENTRIES} AND key >= ? AND key < ? ORDER BY key ${order} LIMIT ?`
    return this.sqlite.pairs(sql, index.number, from, to, limit)
  }

  /** Inserts, replaces or deletes one document, and answers the keys it had and has. */
  write(table: Table, before: Stored | undefined, after: { document: Document; json: string } | undefined) {
    // The row comes first, since a new document has no number for its entries until it is
    // inserted.
    const row = this.writeRow(before?.row, after?.json)
    const written: WrittenKey[] = []
    for (const index of table.indexes) {
      written.push(...this.moveEntry(index, row, before?.document, after?.document))
    }
    for (const index of table.searchIndexes) {
      const texts = updateSearchIndex(this.sqlite, index, row, before?.document, after?.document)
      if (texts.length > 0) written.push({ indexNumber: index.number, parts: [], texts })
    }
    return written
  }

  moveEntry(index: Index, row: number, before: Document | undefined, after: Document | undefined): WrittenKey[] {
    const old = before && keyIn(index, before)
    const next = after && keyIn(index, after)
    const oldKey = old?.parts.join('')
    const nextKey = next?.parts.join('')
    // The key is the same, so the entry stays, and it still points to the right row because an
    // update keeps the number. The key is reported nonetheless, as the document under it has
    // changed.
    if (next && oldKey === nextKey) return [next]
    if (oldKey) this.sqlite.run('DELETE FROM entries WHERE index_number = ? AND key = ?', index.number, oldKey)
    if (nextKey) this.sqlite.run('INSERT INTO entries VALUES (?, ?, ?)', index.number, nextKey, row)
    // An insert gives one key, a delete gives one, and a change of an indexed field gives both the
    // old and the new.
    return [old, next].filter((key) => key !== undefined)
  }

  setting(name: string): string | undefined {
    return this.sqlite.text('SELECT value FROM settings WHERE name = ?', name)
  }

  saveSetting(name: string, value: string): void {
    this.sqlite.run('INSERT OR REPLACE INTO settings VALUES (?, ?)', name, value)
  }

  /**
   * No row means an insert, no JSON means a delete, and both together mean an update in place.
   */
  private writeRow(row: number | undefined, json: string | undefined): number {
    if (row === undefined) return this.sqlite.run('INSERT INTO documents (json) VALUES (?)', json ?? '')
    if (json === undefined) this.sqlite.run('DELETE FROM documents WHERE number = ?', row)
    else this.sqlite.run('UPDATE documents SET json = ? WHERE number = ?', json, row)
    return row
  }
}

export function parseDocument(json: string): Document {
  return JSON.parse(json)
}

function keyIn(index: Index, document: Document): WrittenKey {
  // The parts follow the order of the index's fields, so the joined key sorts by the first field
  // before the second.
  return { indexNumber: index.number, parts: index.fields.map((field) => keyOf(fieldAt(document, field))) }
}
