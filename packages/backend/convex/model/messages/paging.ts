import { refuse } from '../functions/refuse'

export type Page<Row> = { page: Row[]; isDone: boolean; continueCursor: string }

export function readCursor(cursor: string | null | undefined): number | undefined {
  if (!cursor) return undefined
  return /^\d{1,15}$/.test(cursor) ? Number(cursor) : refuse('invalid', 'Pass the cursor of the page before, or null.')
}
