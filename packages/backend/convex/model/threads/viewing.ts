import { type BridgeMessageOf, THREAD_ITEM_LIMITS } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { queueToBridge } from '../bridge/inbox'
import { refuse } from '../functions/refuse'
import { requireOnline } from '../machines/machines'
import { findRow, getRow } from '../rows'
import { MAX_LISTED_RUNS } from '../runs/runs'
import type { SurfaceId } from '../surfaces/surface'
import { recordWatching, watchersOf } from '../surfaces/watching'
import { forgetLater } from './forgetting'
import { itemsBetween, shortened } from './items'
import { changeThread, isCurrent, isOpen, requireFeature, type Thread, threadOf } from './threads'

const HISTORY_RETRY_MS = 30_000

/** A bridge sends a thread's items only while someone has it open. */
export async function watchThread(ctx: MutationCtx, member: Doc<'members'>, thread: Thread): Promise<void> {
  await recordWatching(ctx, member._id, thread.runId)
  if (thread.watched) return
  if (!isOpen(thread)) await forgetLater(ctx, thread)
  await setWatched(ctx, thread, true)
}

export async function watcherLeft(ctx: MutationCtx, surface: SurfaceId): Promise<void> {
  const thread = await threadOf(ctx, await findRow(ctx, 'runs', surface))
  if (thread && (await watchersOf(ctx, surface)).length === 0) await setWatched(ctx, thread, undefined)
}

/** A new bridge process knows of no watch. */
export async function repeatWatches(ctx: MutationCtx, machineId: Id<'machines'>): Promise<void> {
  const watched = await ctx.db
    .query('threads')
    .withIndex('by_machine_watched', (q) => q.eq('machineId', machineId).eq('watched', true))
    .take(MAX_LISTED_RUNS)
  for (const { runId } of watched) {
    const thread = await threadOf(ctx, await getRow(ctx, runId))
    if (thread) await setWatched(ctx, thread, true)
  }
}

export async function askForOlder(ctx: MutationCtx, thread: Thread): Promise<void> {
  const { history, runId, machine, threadRef } = thread
  await requireReadable(ctx, thread)
  const earliest = await itemsBetween(ctx, runId, thread.wholeFrom).first()
  if (!earliest || (history?.status === 'loading' && Date.now() < history.at + HISTORY_RETRY_MS)) return
  const requestId = crypto.randomUUID()
  await changeThread(ctx, thread, { history: { status: 'loading', requestId, at: Date.now() } })
  const request = { type: 'thread_history', threadRef, requestId, beforeItemId: earliest.itemId } as const
  await queueToBridge(ctx, machine, request, `history:${runId}`)
}

export async function askForDiff(ctx: MutationCtx, thread: Thread, turn: number): Promise<void> {
  const { runId, machine, threadRef, lastTurn = 0 } = thread
  // Turns after the run's end are its person's own.
  if (!Number.isSafeInteger(turn) || turn < 1 || (!isOpen(thread) && turn > lastTurn))
    refuse('invalid', 'No such turn.')
  await requireReadable(ctx, thread)
  const request = { runId, turn, requestId: crypto.randomUUID(), status: 'loading' } as const
  const earlier = await findDiff(ctx, runId, turn)
  if (earlier) await ctx.db.replace(earlier._id, request)
  else await ctx.db.insert('threadDiffs', request)
  const { requestId } = request
  await queueToBridge(
    ctx,
    machine,
    { type: 'thread_diff_request', threadRef, requestId, turn },
    `diff:${runId}:${turn}`,
  )
}

export async function takeDiff(ctx: MutationCtx, { runId }: Thread, answer: BridgeMessageOf<'thread_diff'>) {
  const { requestId, diff = '', cut, error } = answer
  const row = await ctx.db
    .query('threadDiffs')
    .withIndex('by_run_request', (q) => q.eq('runId', runId).eq('requestId', requestId))
    .first()
  if (!row) return
  if (error !== undefined) return ctx.db.patch(row._id, { status: 'failed', error: shortened(error) })
  const bytes = new TextEncoder().encode(diff)
  const kept = new TextDecoder().decode(bytes.subarray(0, THREAD_ITEM_LIMITS.turnDiff))
  await ctx.db.patch(row._id, { status: 'ready', diff: kept, cut: bytes.length > THREAD_ITEM_LIMITS.turnDiff || cut })
}

export function findDiff(ctx: QueryCtx, runId: Id<'runs'>, turn: number): Promise<Doc<'threadDiffs'> | null> {
  return ctx.db
    .query('threadDiffs')
    .withIndex('by_run_turn', (q) => q.eq('runId', runId).eq('turn', turn))
    .first()
}

async function setWatched(ctx: MutationCtx, thread: Thread, watched: true | undefined): Promise<void> {
  await changeThread(ctx, thread, { watched })
  if (!(await isCurrent(ctx, thread))) return
  const notice = { type: watched ? 'watch_thread' : 'unwatch_thread', threadRef: thread.threadRef } as const
  await queueToBridge(ctx, thread.machine, notice, `watch:${thread.runId}`)
}

async function requireReadable(ctx: QueryCtx, thread: Thread): Promise<void> {
  if (!(await isCurrent(ctx, thread))) refuse('conflict', 'This thread has ended.')
  requireOnline(thread.machine)
  requireFeature(thread, 'thread_view')
}
