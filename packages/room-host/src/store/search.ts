import { createHash } from 'node:crypto'
import { type Document, fieldAt, type Json } from '../values/json'
import { keyOf } from '../values/keys'
import type { SearchIndex } from './catalog'
import type { Sqlite } from './sqlite'

const MAX_WORDS = 16
const MAX_WORD_BYTES = 32
const WORD = /[\p{L}\p{N}][\p{L}\p{N}\p{M}]*/gu
const MAX_HITS = 1024

export type SearchFilter = { fieldPath: string; value: Json | undefined }

export function createSearchIndex(sqlite: Sqlite, { number }: SearchIndex): void {
  sqlite.exec(`CREATE VIRTUAL TABLE search_${number} USING fts5(words, filters,
    content = '', contentless_delete = 1, tokenize = 'unicode61 remove_diacritics 0')`)
}

export function dropSearchIndex(sqlite: Sqlite, number: number): void {
  sqlite.exec(`DROP TABLE IF EXISTS search_${number}`)
}

export function updateSearchIndex(
  sqlite: Sqlite,
  index: SearchIndex,
  row: number,
  before: Document | undefined,
  after: Document | undefined,
): void {
  const old = searchable(index, before)
  const next = searchable(index, after)
  if (old?.words === next?.words && old?.filters === next?.filters) return
  const table = `search_${index.number}`
  if (old) sqlite.run(`DELETE FROM ${table} WHERE rowid = CAST(? AS INTEGER)`, row)
  if (!next) return
  const insert = `INSERT INTO ${table} (rowid, words, filters) VALUES (CAST(? AS INTEGER), ?, ?)`
  sqlite.run(insert, row, withoutLongWords(next.words), next.filters)
}

/** Row numbers of the documents with any of the words, the best first. The last word may be unfinished. */
export function searchRows(sqlite: Sqlite, index: SearchIndex, text: string, filters: SearchFilter[]): number[] {
  // Only letters and digits reach the quotes, so nothing that a person types is search syntax.
  const words = withoutLongWords(text).match(WORD)?.slice(0, MAX_WORDS)
  if (!words) return []
  // The last one stands there twice, so that a text with the very word comes before one where it only begins another.
  const anyWord = `words: (${[...words, words.at(-1)].map((word) => `"${word}"`).join(' OR ')} *)`
  const match = [anyWord, ...filters.map((filter) => `filters: ${filterWord(filter)}`)].join(' AND ')
  const table = `search_${index.number}`
  const best = `SELECT rowid AS key, '' AS value FROM ${table} WHERE ${table} MATCH ?
    ORDER BY bm25(${table}, 1, 0), rowid DESC LIMIT ${MAX_HITS}`
  return sqlite.pairs(best, match).map(([row]) => Number(row))
}

/** A hosted deployment neither indexes them nor looks for them. */
function withoutLongWords(text: string): string {
  return text.replace(WORD, (word) => (Buffer.byteLength(word) > MAX_WORD_BYTES ? '' : word))
}

function searchable(index: SearchIndex, document: Document | undefined) {
  const words = document && fieldAt(document, index.searchField)
  if (!document || typeof words !== 'string') return undefined
  const filters = index.filterFields.map((fieldPath) => filterWord({ fieldPath, value: fieldAt(document, fieldPath) }))
  return { words, filters: filters.join(' ') }
}

/** Each filter is one made-up word in the index, so that it applies before the hits are cut off. */
function filterWord({ fieldPath, value }: SearchFilter): string {
  const digest = createHash('sha256').update(`${fieldPath} ${keyOf(value)}`)
  return `f${digest.digest('hex').slice(0, 24)}`
}
