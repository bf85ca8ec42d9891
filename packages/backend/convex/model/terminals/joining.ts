import { isSameSize } from '@varlo/protocol/terminalSize'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { takeFitting } from '../rows'
import { chunksIn, rowsAfter } from './chunks'

type Row = Doc<'terminalChunks'>

const READ_AT_ONCE = { rows: 256, bytes: 2_000_000 }
// Whoever wants one chunk reads its whole row.
const JOINED_BYTES = 8 * 1024

/**
 * Each redraw of an agent's screen came as a row, which takes many times its text. Only for a terminal that ended a while
 * ago: what was typed is judged by when each row came. Gives where to go on, and nothing at the end.
 */
export async function joinSomeRows(
  ctx: MutationCtx,
  terminalId: Id<'terminals'>,
  afterSeq: number,
): Promise<number | undefined> {
  const rows = await takeFitting(rowsAfter(ctx, terminalId, afterSeq), READ_AT_ONCE.rows, READ_AT_ONCE.bytes)
  for (const group of groupsOf(rows)) await joinRows(ctx, group)
  const last = rows.at(-1)
  return last && (await rowsAfter(ctx, terminalId, last.seq).first()) ? last.seq : undefined
}

function groupsOf(rows: Row[]): Row[][] {
  const groups: Row[][] = []
  let bytes = 0
  for (const row of rows) {
    const group = groups.at(-1)
    bytes += row.bytes
    if (group && bytes <= JOINED_BYTES && isSameSize(row.size, group[0]?.size)) group.push(row)
    else {
      groups.push([row])
      bytes = row.bytes
    }
  }
  return groups
}

async function joinRows(ctx: MutationCtx, rows: Row[]): Promise<void> {
  const last = rows.pop()
  if (!last || rows.length === 0) return
  const texts = [...rows, last].flatMap((row) => chunksIn(row)).map(({ data }) => data)
  await ctx.db.patch(last._id, {
    data: texts.join(''),
    bytes: rows.reduce((bytes, row) => bytes + row.bytes, last.bytes),
    lengths: texts.map(({ length }) => length),
  })
  for (const { _id } of rows) await ctx.db.delete(_id)
}
