import { convexToJson, type Value } from 'convex/values'
import type { Doc, Id, TableNames } from '../_generated/dataModel'
import type { QueryCtx } from '../_generated/server'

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
