import { createHash } from 'node:crypto'
import { type Document, fieldAt, type Json } from '../values/json'
import { keyOf } from '../values/keys'
import type { SearchIndex } from './catalog'
import type { Sqlite } from './sqlite'

const MAX_WORDS = 16
const MAX_WORD_BYTES = 32
const WORD = /[\p{L}\p{N}][\p{L}\p{N}\p{M}]*/gu
export const MAX_HITS = 1024

export type SearchFilter = { fieldPath: string; value: Json | undefined }

/** What an index holds of one document. */
export type Searchable = { words: string; filters: string }

/** What a live query looked for: only a text that may match it makes the query run again. */
export type SearchRead = { words: string[]; filters: string[] }

export function createSearchIndex(sqlite: Sqlite, { number }: SearchIndex): void {
  sqlite.exec(`CREATE VIRTUAL TABLE search_${number} USING fts5(words, filters,
    content = '', contentless_delete = 1, tokenize = 'unicode61 remove_diacritics 0')`)
}

export function dropSearchIndex(sqlite: Sqlite, number: number): void {
  sqlite.exec(`DROP TABLE IF EXISTS search_${number}`)
}

/** Answers what changed in the index: nothing for most changes of a document. */
export function updateSearchIndex(
  sqlite: Sqlite,
  index: SearchIndex,
  row: number,
  before: Document | undefined,
  after: Document | undefined,
): Searchable[] {
  const old = searchable(index, before)
  const next = searchable(index, after)
  if (old?.words === next?.words && old?.filters === next?.filters) return []
  const table = `search_${index.number}`
  if (old) sqlite.run(`DELETE FROM ${table} WHERE rowid = CAST(? AS INTEGER)`, row)
  const insert = `INSERT INTO ${table} (rowid, words, filters) VALUES (CAST(? AS INTEGER), ?, ?)`
  if (next) sqlite.run(insert, row, withoutLongWords(next.words), next.filters)
  return [old, next].filter((text) => text !== undefined)
}

export function searchRead(text: string, filters: SearchFilter[]): SearchRead {
  return { words: wordsIn(text).map(folded), filters: filters.map(filterWord) }
}

/** True also for some texts that the index wouldn't find: it folds letters by rules of its own. */
export function mayFind({ words, filters }: SearchRead, text: Searchable): boolean {
  if (!filters.every((filter) => text.filters.includes(filter))) return false
  const whole = folded(text.words)
  return words.some((word) => whole.includes(word))
}

/**
 * The row numbers of all texts with some words, in rising order, and behind each how well it fits: the less, the better.
 * No array by row number, because they count all that the room ever wrote.
 */
type Ranking = number[]

/** What a function has looked for since it last wrote. */
export type Rankings = Map<string, Ranking | undefined>

/** Row numbers of the documents with any of the words, the best first. The last word may be unfinished. */
export function searchRows(
  sqlite: Sqlite,
  index: SearchIndex,
  text: string,
  filters: SearchFilter[],
  rankings: Rankings,
): number[] {
  // Only letters and digits reach the quotes, so nothing that a person types is search syntax.
  const words = wordsIn(text)
  if (words.length === 0) return []
  // The last one stands there twice, so that a text with the very word comes before one where it only begins another.
  const anyWord = `words: (${[...words, words.at(-1)].map((word) => `"${word}"`).join(' OR ')} *)`
  const passing = filters.map((filter) => `filters: ${filterWord(filter)}`)
  const table = `search_${index.number}`
  const find = (key: string, match: string[], order = '') =>
    sqlite.numbers(`SELECT ${key} AS key FROM ${table} WHERE ${table} MATCH ? ${order}`, match.join(' AND '))
  const rank = `bm25(${table}, 1, 0)`

  // To rank, SQLite counts all texts with each word and each filter, however few it finds. So for whoever looks for the
  // same words again, as month by month, all are ranked once.
  const search = `${table} ${anyWord}`
  if (!rankings.has(search)) {
    rankings.set(search, undefined)
    return find('rowid', [anyWord, ...passing], `ORDER BY ${rank}, rowid DESC LIMIT ${MAX_HITS}`)
  }
  // Without a limit SQLite would join this with the query around it, where nothing can be ranked.
  const ranking = rankings.get(search) ?? find(`rowid || ',' || ${rank}`, [anyWord], 'ORDER BY rowid LIMIT -1')
  rankings.set(search, ranking)
  if (ranking.length === 0) return []
  const hits: { row: number; fit: number }[] = []
  for (const row of find('rowid', passing.length > 0 ? passing : [anyWord])) {
    const fit = fitOf(row, ranking)
    if (fit !== undefined) hits.push({ row, fit })
  }
  hits.sort((a, b) => a.fit - b.fit || b.row - a.row)
  return hits.slice(0, MAX_HITS).map(({ row }) => row)
}

function fitOf(row: number, ranking: Ranking): number | undefined {
  let first = 0
  let end = ranking.length / 2
  while (first < end) {
    const middle = (first + end) >> 1
    if ((ranking[2 * middle] ?? 0) < row) first = middle + 1
    else end = middle
  }
  return ranking[2 * first] === row ? ranking[2 * first + 1] : undefined
}

function wordsIn(text: string): string[] {
  return withoutLongWords(text).match(WORD)?.slice(0, MAX_WORDS) ?? []
}

function folded(text: string): string {
  return text.toLowerCase().toUpperCase()
}

/** A hosted deployment neither indexes them nor looks for them. */
function withoutLongWords(text: string): string {
  return text.replace(WORD, (word) => (Buffer.byteLength(word) > MAX_WORD_BYTES ? '' : word))
}

function searchable(index: SearchIndex, document: Document | undefined): Searchable | undefined {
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
