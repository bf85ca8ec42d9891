import { refuse } from '../call/refuse'

// A text takes up to three bytes for each of its units, and one answer may read 16 MiB in all.
const MAX_TEXT_UNITS = 4_000_000

export type Page<Row> = { page: Row[]; isDone: boolean; continueCursor: string }

export function requireLimit(limit: number, max: number): number {
  const fits = Number.isInteger(limit) && limit >= 1 && limit <= max
  return fits ? limit : refuse('invalid', `Pass limit as a whole number from 1 to ${max}.`)
}

export function readCursor(cursor: string | null | undefined): number | undefined {
  if (!cursor) return undefined
  return /^\d{1,15}$/.test(cursor) ? Number(cursor) : refuse('invalid', 'Pass the cursor of the page before, or null.')
}

/** Up to `limit` rows, or fewer when their texts are so long that the room would refuse the whole query. */
export async function* whileTextsFit<Row>(rows: AsyncIterable<Row>, textOf: (row: Row) => string, limit: number) {
  let units = 0
  let count = 0
  for await (const row of rows) {
    yield row
    units += textOf(row).length
    if (++count === limit || units > MAX_TEXT_UNITS) return
  }
}

export async function takeMessages<Row extends { body: string }>(rows: AsyncIterable<Row>, limit: number) {
  const taken: Row[] = []
  for await (const row of whileTextsFit(rows, ({ body }) => body, limit)) taken.push(row)
  return taken
}
