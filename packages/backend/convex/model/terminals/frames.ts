import type { TerminalSize } from '@varlo/protocol'
import { redrawOf } from '@varlo/protocol/screenText'
import type { Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { newestFirst } from './chunks'

// A full-screen program only draws what changes, so a row may be hours older than the output that one read can go
// through. So now and then its whole screen is kept as one short redraw.

export const FRAME_STEP = 250_000
const MOST_READ = 2 * FRAME_STEP
// Reading a chunk costs something however small it is, and an agent's spinner makes ten a second.
const CHUNK_COST = 100
// Endless combining marks in one cell would outgrow what a row may hold.
const LONGEST_REDRAW = 250_000

export function framingCost(data: string): number {
  return data.length + CHUNK_COST
}

export async function keepFrame(
  ctx: MutationCtx,
  terminalId: Id<'terminals'>,
  { seq, size }: { seq: number; size: TerminalSize },
): Promise<void> {
  const redraw = redrawOf(await outputOfScreen(ctx, terminalId), size)
  const frame = await framesOf(ctx, terminalId).first()
  if (redraw.length > LONGEST_REDRAW) return
  if (frame) await ctx.db.patch(frame._id, { seq, redraw, size })
  else await ctx.db.insert('terminalFrames', { terminalId, seq, redraw, size })
}

/** Draws what a full-screen program's screen shows now. */
export async function outputOfScreen(ctx: QueryCtx, terminalId: Id<'terminals'>): Promise<string> {
  const frame = await framesOf(ctx, terminalId).first()
  const read: string[] = []
  let cost = 0
  for await (const { seq, data } of newestFirst(ctx, terminalId)) {
    const isFramed = frame !== null && seq <= frame.seq
    read.push(isFramed ? frame.redraw : data)
    cost += framingCost(data)
    if (isFramed || cost >= MOST_READ) break
  }
  return read.reverse().join('')
}

export function framesOf(ctx: QueryCtx, terminalId: Id<'terminals'>) {
  return ctx.db.query('terminalFrames').withIndex('by_terminal', (q) => q.eq('terminalId', terminalId))
}
