/*
 * Fits the stored indexes and documents to the catalog: it drops indexes that the schema no longer
 * has, fills new ones, and checks documents against validators that changed. `fillNewIndexes` and
 * `checkDocuments` each give a `TableChange` or nothing, and `applySchemaChanges` walks the
 * table's documents once for each change. A document that doesn't fit ends the walk with a thrown
 * `RoomError`, and the caller has to roll back what was done before it.
 */
import { RoomError } from '../RoomError'
import { justAfter } from '../values/keys'
import { describeMismatch } from '../values/validators'
import type { Table } from './catalog'
import { createSearchIndex, dropSearchIndex, updateSearchIndex } from './search'
import type { Store, Stored } from './store'

const BATCH_SIZE = 100

/** Told how much of a change is done, from 0 to 1. */
export type OnProgress = (share: number) => void

/** Brings the database in line with the schema, inside the caller's transaction: a refusal changes nothing. */
export function applySchemaChanges(store: Store, onProgress: OnProgress): void {
  dropOldIndexes(store)
  const changes = store.catalog.tables.flatMap((table) => [fillNewIndexes(store, table), checkDocuments(store, table)])
  const due = changes.filter((change) => change !== undefined)
  if (due.length > 0) onProgress(0)
  // A table with both changes counts twice: with 250 documents the total is 500, and the first
  // report after 0 is 100 / 500 = 0.2. A remainder below 100 isn't reported, so 1 may never come.
  const total = due.reduce((sum, { table }) => sum + countDocuments(store, table), 0)
  let done = 0
  for (const { table, apply, finish } of due) {
    for (const stored of allDocuments(store, table)) {
      apply(stored)
      if (++done % BATCH_SIZE === 0) onProgress(done / total)
    }
    finish?.()
  }
}

/** What has to be done with every document of a table. */
interface TableChange {
  table: Table
  apply(stored: Stored): void
  finish?(): void
}

function dropOldIndexes({ sqlite, catalog }: Store): void {
  const current = new Set(
    catalog.tables.flatMap((table) => [...table.indexes, ...table.searchIndexes]).map((index) => index.number),
  )
  for (const [key, name] of sqlite.pairs('SELECT number AS key, name AS value FROM indexes')) {
    const number = Number(key)
    // A table that left the schema keeps its documents, and this index is the way back to them.
    if (current.has(number) || name.endsWith('.by_id')) continue
    sqlite.run('DELETE FROM entries WHERE index_number = ?', number)
    sqlite.run('DELETE FROM indexes WHERE number = ?', number)
    // The loop doesn't tell the kinds of index apart: for an ordinary one, `IF EXISTS` finds no
    // table to drop.
    dropSearchIndex(sqlite, number)
  }
}

function fillNewIndexes(store: Store, table: Table): TableChange | undefined {
  const isNew = ({ number }: { number: number }) => store.catalog.newIndexes.has(number)
  const indexes = table.indexes.filter(isNew)
  const searchIndexes = table.searchIndexes.filter(isNew)
  if (indexes.length + searchIndexes.length === 0) return undefined
  // Made even for a table without documents, since `updateSearchIndex` expects it at the first
  // write.
  for (const index of searchIndexes) createSearchIndex(store.sqlite, index)
  return {
    table,
    apply({ row, document }) {
      for (const index of indexes) store.moveEntry(index, row, undefined, document)
      for (const index of searchIndexes) updateSearchIndex(store.sqlite, index, row, undefined, document)
    },
  }
}

function checkDocuments(store: Store, table: Table): TableChange | undefined {
  const validator = JSON.stringify(table.validator)
  // Equal text means that this validator has been applied before, so the walk is skipped. `finish`
  // stores the text only after the last document has fitted.
  if (store.sqlite.text('SELECT validator FROM tables WHERE number = ?', table.number) === validator) return undefined
  return {
    table,
    apply({ document }) {
      const { _id, _creationTime, ...fields } = document
      const mismatch = describeMismatch(table.validator, fields, store.catalog.tableNameOf)
      if (!mismatch) return
      throw new RoomError(
        'schema_mismatch',
        `The stored document ${_id} of ${table.name} doesn't fit this version of the room (${mismatch.slice(0, -1)}): run the version that wrote it, or make the schema admit it.`,
      )
    },
    finish: () => store.sqlite.run('UPDATE tables SET validator = ? WHERE number = ?', validator, table.number),
  }
}

function countDocuments({ sqlite }: Store, table: Table): number {
  return Number(sqlite.text('SELECT count(*) FROM entries WHERE index_number = ?', table.byId.number))
}

/**
 * Each batch starts just after the last key of the one before, until one comes back empty: 250
 * documents take batches of 100, 100, 50 and 0. `pairs` has read a batch whole before the first
 * `yield`, so the caller may write entries between two documents.
 */
export function* allDocuments({ sqlite }: Store, table: Table): Generator<Stored> {
  const batch = `SELECT key, '{"row":' || document || ',"document":' || json || '}' AS value
    FROM entries CROSS JOIN documents ON documents.number = document
    WHERE index_number = ? AND key >= ? ORDER BY key LIMIT ${BATCH_SIZE}`
  for (let from: string | undefined = ''; from !== undefined; ) {
    const rows = sqlite.pairs(batch, table.byId.number, from)
    for (const [, stored] of rows) yield JSON.parse(stored)
    const last = rows.at(-1)
    from = last && justAfter(last[0])
  }
}
