import { createHash } from 'node:crypto'
import { applyOperators, type Query, type Row, readSource } from './scan'
import type { Transaction } from './transaction'

const THE_END = 'end'
// A page that keeps growing is split by the client long before it meets a limit.
const SPLIT_ABOVE_ROWS = 1024
const SPLIT_ABOVE_BYTES = 4 * 1024 * 1024

export interface PageRequest {
  query: Query
  cursor: string | null
  endCursor: string | null
  pageSize: number
  maximumRowsRead?: number | null
  maximumBytesRead?: number | null
}

/** Answers `paginate`. A live page keeps the end that its first run found, so that pages never gap or overlap. */
export function readPage(transaction: Transaction, request: PageRequest): string {
  transaction.budget.spend('paginated queries')
  transaction.budget.spend('index ranges read')
  if (!Number.isInteger(request.pageSize) || request.pageSize < 0) throw new Error('numItems must be a whole number.')
  const cursors = cursorsOf(request.query)
  const endCursor = request.endCursor ?? transaction.journal
  const after = request.cursor ? cursors.read(request.cursor) : undefined
  const through = endCursor ? cursors.read(endCursor) : undefined
  const { rows, end, isCutShort } =
    after === THE_END ? { rows: [], end: THE_END, isCutShort: false } : readRows(transaction, request, after, through)

  const continueCursor = cursors.write(end)
  transaction.journal = endCursor ?? continueCursor
  const page = rows.map(([, json]) => json).join(',')
  const hasGrown = rows.length > request.pageSize
  const isLarge = rows.length > SPLIT_ABOVE_ROWS || page.length > SPLIT_ABOVE_BYTES
  const middle = (hasGrown || isCutShort) && rows.length > 1 ? rows[Math.floor(rows.length / 2) - 1] : undefined
  const facts = {
    isDone: end === THE_END,
    continueCursor,
    splitCursor: middle ? cursors.write(middle[0]) : null,
    pageStatus: isCutShort ? 'SplitRequired' : hasGrown && isLarge ? 'SplitRecommended' : null,
  }
  return `{"page":[${page}],${JSON.stringify(facts).slice(1)}`
}

function readRows(transaction: Transaction, request: PageRequest, after?: string, through?: string) {
  const { query, pageSize, maximumRowsRead, maximumBytesRead } = request
  const rows: Row[] = []
  if (through === undefined && pageSize === 0) return { rows, end: after ?? '', isCutShort: false }
  if (through === '') return { rows, end: through, isCutShort: false }
  let cutAt: string | undefined

  function* withinMaximum(source: Iterable<Row>): Generator<Row, undefined> {
    let rowsRead = 0
    let bytesRead = 0
    for (const row of source) {
      yield row
      bytesRead += row[1].length
      if (++rowsRead < (maximumRowsRead ?? Infinity) && bytesRead < (maximumBytesRead ?? Infinity)) continue
      if (row[0] !== through) cutAt = row[0]
      return
    }
  }

  const window = { after, through: through === THE_END ? undefined : through, expectedRows: pageSize }
  for (const row of applyOperators(withinMaximum(readSource(transaction, query, window)), query.operators)) {
    rows.push(row)
    if (through === undefined && rows.length >= pageSize) return { rows, end: row[0], isCutShort: false }
  }
  return { rows, end: cutAt ?? through ?? THE_END, isCutShort: cutAt !== undefined }
}

/** A cursor is a key, marked with the query that it belongs to. */
function cursorsOf(query: Query) {
  const mark = createHash('sha256').update(JSON.stringify(query)).digest('hex').slice(0, 12)
  return {
    write: (key: string) => mark + Buffer.from(key, 'latin1').toString('base64url'),
    read(cursor: string): string {
      if (!cursor.startsWith(mark)) throw new Error('InvalidCursor: This cursor belongs to another query.')
      return Buffer.from(cursor.slice(mark.length), 'base64url').toString('latin1')
    },
  }
}
