import { type BridgeMessageOf, THREAD_ITEM_LIMITS as LIMITS, type ThreadItem, wellFormed } from '@varlo/protocol'
import { cutWhole } from '@varlo/protocol/cutWhole'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { differs, takeFitting } from '../rows'
import { findSentMessage, messageArrived } from './messages'
import { changeThread, isOpen, type Thread } from './threads'

const MOST_ITEMS_AT_ONCE = 500
const MOST_READ_BYTES = 4_000_000
const LINE_LENGTH = 500

export async function takeItems(ctx: MutationCtx, thread: Thread, report: BridgeMessageOf<'thread_items'>) {
  const { runId, wholeFrom } = thread
  const items = storable(await ofRun(ctx, thread, report.items))
  const earliest = Math.min(...items.map(({ order }) => order))
  const fields: Partial<Doc<'threads'>> = {}
  if (report.reset) {
    // All that the batch has is later than the run's end: it says nothing about what is held.
    if (items.length === 0 && report.items.length > 0) return
    // While nobody watched, more may have happened than one batch holds.
    const joinsHeld = report.older && items[0] && (await findItem(ctx, runId, items[0].itemId))
    await dropOthers(ctx, runId, items, items.length > 0 ? earliest : -Infinity, Infinity)
    fields.older = report.older ?? false
    fields.lastTurnKnown = !isOpen(thread) || undefined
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
  const items = storable(await ofRun(ctx, thread, page.items))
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

/**
 * What its person does in the thread after the run's end is their own. That begins with a turn, and the last turn of the
 * run may go on after its end: only where nobody watched that do the clocks say which one it was.
 */
async function ofRun(ctx: QueryCtx, thread: Thread, items: ThreadItem[]): Promise<ThreadItem[]> {
  const { endedAt } = thread.run
  if (endedAt === undefined) return items
  const newest = await itemsBetween(ctx, thread.runId).order('desc').first()
  const turnOf = ({ turnRef, itemId }: ThreadItem) => turnRef ?? itemId
  const ownTurns = new Set(newest && [turnOf(newest.item)])
  for (const item of items) {
    const isBeforeEnd = !(newest && thread.lastTurnKnown) && item.at !== undefined && item.at <= endedAt
    // The room sends no message into a thread whose run has ended.
    if (isBeforeEnd || (await findSentMessage(ctx, thread.runId, item.messageRef))) ownTurns.add(turnOf(item))
  }
  return items.filter((item) => item.order <= (newest?.order ?? -Infinity) || ownTurns.has(turnOf(item)))
}

function storable(items: ThreadItem[]): ThreadItem[] {
  const fits = ({ order, itemId }: ThreadItem) => Number.isFinite(order) && itemId.length <= LINE_LENGTH
  return items.filter(fits).slice(-MOST_ITEMS_AT_ONCE).map(withinLimits)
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
    if (sent && sent.status !== 'sent') await messageArrived(ctx, sent)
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
