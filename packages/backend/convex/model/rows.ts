import { convexToJson, getDocumentSize, type Value } from 'convex/values'
import type { Doc, Id, TableNames } from '../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../_generated/server'

// Half of what one function may read, which leaves room for all else that it needs.
const FITTING_BYTES = 8 * 1024 * 1024
const DELETED_AT_ONCE = { rows: 2_000, bytes: 2_000_000 }

type AnyRow = Record<string, Value>
type DeletableRow = AnyRow & { _id: Id<TableNames> }

/** For an id that another row holds, of a table whose rows are never deleted. */
export async function getRow<Table extends TableNames>(ctx: QueryCtx, id: Id<Table>): Promise<Doc<Table>> {
  const row = await ctx.db.get(id)
  if (!row) throw new Error(`The row ${id} is missing.`)
  return row
}

/** For an id that came as plain text, which may be anything. */
export async function findRow<Table extends TableNames>(ctx: QueryCtx, table: Table, text: string) {
  const id = ctx.db.normalizeId(table, text)
  return id && (await ctx.db.get(id))
}

/** Up to `limit` rows, or fewer when they are so large that the room would fail the whole function. */
export async function* whileFitting<Row extends AnyRow>(
  rows: AsyncIterable<Row>,
  limit: number,
  maxBytes = FITTING_BYTES,
) {
  let bytes = 0
  let count = 0
  for await (const row of rows) {
    bytes += getDocumentSize(row)
    if (bytes > maxBytes) return
    yield row
    if (++count === limit) return
  }
}

export async function takeFitting<Row extends AnyRow>(rows: AsyncIterable<Row>, limit: number, maxBytes?: number) {
  const taken: Row[] = []
  for await (const row of whileFitting(rows, limit, maxBytes)) taken.push(row)
  return taken
}

export function distinctRows<Row extends { _id: string }>(rows: Row[]): Row[] {
  return [...new Map(rows.map((row) => [row._id, row])).values()]
}

/** Deletes a part of what each of these holds. False once nothing is left. */
export async function deleteSome(ctx: MutationCtx, ...histories: AsyncIterable<DeletableRow>[]): Promise<boolean> {
  let isEmpty = true
  for (const history of histories) {
    for (const { _id } of await takeFitting(history, DELETED_AT_ONCE.rows, DELETED_AT_ONCE.bytes)) {
      await ctx.db.delete(_id)
      isEmpty = false
    }
  }
  return !isEmpty
}

/** For one answer that asks for the same few rows many times: each is read once. */
export function remembered<Key, Answer>(read: (key: Key) => Promise<Answer>): (key: Key) => Promise<Answer> {
  const answers = new Map<Key, Promise<Answer>>()
  return (key) => {
    const answer = answers.get(key) ?? read(key)
    answers.set(key, answer)
    return answer
  }
}

/** A write that changes nothing would still run every query again that read the row. */
export function differs<Row extends Record<string, Value | undefined>>(row: Row, fields: Partial<Row>): boolean {
  return Object.entries(fields).some(([name, value]) => written(value) !== written(row[name]))
}

function written(value: Value | undefined): string | undefined {
  return value === undefined ? undefined : JSON.stringify(convexToJson(value))
}
