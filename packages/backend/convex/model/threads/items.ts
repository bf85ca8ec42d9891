import { type BridgeMessageOf, THREAD_ITEM_LIMITS as LIMITS, type ThreadItem, wellFormed } from '@varlo/protocol'
import { cutWhole } from '@varlo/protocol/cutWhole'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MINUTE_MS } from '../../lib/durations'
import { differs, takeFitting } from '../rows'
import { findSentMessage } from './messages'
import { changeThread, type Thread } from './threads'

const MOST_ITEMS_AT_ONCE = 500
const MOST_READ_BYTES = 4_000_000
const LINE_LENGTH = 500
// Allows for the lines that a stop itself adds, and for the machine's clock.
const AFTER_END_MS = MINUTE_MS

export async function takeItems(ctx: MutationCtx, thread: Thread, report: BridgeMessageOf<'thread_items'>) {
  const { runId, wholeFrom } = thread
  const items = storable(thread, report.items)
  const earliest = Math.min(...items.map(({ order }) => order))
  const fields: Partial<Doc<'threads'>> = {}
  if (report.reset) {
    // All that the batch has is later than the run's end: it says nothing about what is held.
    if (items.length === 0 && report.items.length > 0) return
    // While nobody watched, more may have happened than one batch holds.
    const joinsHeld = report.older && items[0] && (await findItem(ctx, runId, items[0].itemId))
    await dropOthers(ctx, runId, items, items.length > 0 ? earliest : -Infinity, Infinity)
    fields.older = report.older ?? false
    if (items.length > 0) fields.wholeFrom = joinsHeld ? Math.min(wholeFrom ?? earliest, earliest) : earliest
  } else if (report.removed && wholeFrom !== undefined) {
    // In place of a turn that was rolled back, the bridge sends the items before it.
    fields.wholeFrom = Math.min(wholeFrom, earliest)
  }
  for (const itemId of report.removed?.slice(0, MOST_ITEMS_AT_ONCE) ?? []) {
    const row = await findItem(ctx, runId, itemId)
    if (row) await ctx.db.delete(row._id)
  }
  await keepItems(ctx, thread, items, fields)
}

export async function takeHistoryPage(ctx: MutationCtx, thread: Thread, page: BridgeMessageOf<'thread_history_page'>) {
  const { history, wholeFrom = Infinity } = thread
  if (history?.requestId !== page.requestId) return
  if (page.error !== undefined) {
    return changeThread(ctx, thread, { history: { ...history, status: 'failed', error: shortened(page.error) } })
  }
  const items = storable(thread, page.items)
  const earliest = Math.min(wholeFrom, ...items.map(({ order }) => order))
  if (thread.wholeFrom !== undefined) await dropOthers(ctx, thread.runId, items, earliest, wholeFrom)
  await keepItems(ctx, thread, items, {
    history: { ...history, status: 'done' },
    older: page.older,
    wholeFrom: thread.wholeFrom === undefined ? undefined : earliest,
  })
}

/** Oldest first. */
export function itemsBetween(ctx: QueryCtx, runId: Id<'runs'>, from = -Infinity, before = Infinity) {
  return ctx.db
    .query('threadItems')
    .withIndex('by_run_order', (q) => q.eq('runId', runId).gte('order', from).lt('order', before))
}

export function shortened(text: string, length = LINE_LENGTH): string {
  return cutWhole(text, length)
}

/** What its person does in the thread after the run's end is their own. */
function storable({ run: { endedAt } }: Thread, items: ThreadItem[]): ThreadItem[] {
  const isOfRun = ({ at = Infinity }: ThreadItem) => endedAt === undefined || at <= endedAt + AFTER_END_MS
  const fits = ({ order, itemId }: ThreadItem) => Number.isFinite(order) && itemId.length <= LINE_LENGTH
  return items
    .filter((item) => fits(item) && isOfRun(item))
    .slice(-MOST_ITEMS_AT_ONCE)
    .map(withinLimits)
}

function withinLimits(item: ThreadItem): ThreadItem {
  const head = (text: string | undefined, length?: number) => text && shortened(text, length)
  const long = {
    text: head(item.text, LIMITS.text),
    input: head(item.input, LIMITS.input),
    output: item.output && wellFormed(item.output.slice(-LIMITS.output)),
    diff: head(item.diff, LIMITS.diff),
  }
  const isCut = (['text', 'input', 'output', 'diff'] as const).some((name) => long[name] !== item[name])
  return {
    ...item,
    ...long,
    title: head(item.title),
    steps: item.steps?.slice(0, LIMITS.list).map((step) => ({ ...step, text: shortened(step.text) })),
    files: item.files?.slice(0, LIMITS.list).map((file) => ({ ...file, path: shortened(file.path) })),
    attachments: item.attachments?.slice(0, LIMITS.list).map((file) => ({ ...file, name: shortened(file.name) })),
    cut: isCut || item.cut,
  }
}

/** `items` are all that T3 Code has in this stretch. */
async function dropOthers(ctx: MutationCtx, runId: Id<'runs'>, items: ThreadItem[], from: number, before: number) {
  const kept = new Set(items.map(({ itemId }) => itemId))
  const held = await takeFitting(
    itemsBetween(ctx, runId, from, before).order('desc'),
    4 * MOST_ITEMS_AT_ONCE,
    MOST_READ_BYTES,
  )
  for (const row of held) if (!kept.has(row.itemId)) await ctx.db.delete(row._id)
}

async function keepItems(ctx: MutationCtx, thread: Thread, items: ThreadItem[], fields: Partial<Doc<'threads'>>) {
  const { runId } = thread
  let { lastTurn } = thread
  for (const item of items) {
    const { itemId, order, turn } = item
    const row = await findItem(ctx, runId, itemId)
    if (!row) await ctx.db.insert('threadItems', { runId, itemId, order, item })
    else if (differs(row, { item })) await ctx.db.patch(row._id, { order, item })
    const sent = await findSentMessage(ctx, runId, item.messageRef)
    if (sent && sent.status !== 'sent')
      await ctx.db.patch(sent._id, { status: 'sent', error: undefined, seq: undefined })
    if (turn !== undefined && turn > (lastTurn ?? 0)) lastTurn = turn
  }
  await changeThread(ctx, thread, { ...fields, lastTurn })
}

function findItem(ctx: QueryCtx, runId: Id<'runs'>, itemId: string) {
  return ctx.db
    .query('threadItems')
    .withIndex('by_run_item', (q) => q.eq('runId', runId).eq('itemId', itemId))
    .first()
}
