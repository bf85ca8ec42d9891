import { type ActorRef, type BridgeFeature, ZOZU_THREAD_PREFIX } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuseNotFound } from '../channels/access'
import { refuse } from '../functions/refuse'
import { named } from '../members/memberRefs'
import { getMember } from '../members/members'
import { differs, findRow, getRow } from '../rows'
import { requireReadableRun } from '../runs/rights'
import { goingRunsOn } from '../runs/runs'
import type { SurfaceId } from '../surfaces/surface'

type Row = Doc<'threads'>

/** A thread's row with its run and machine, as they stood when they were read. */
export type Thread = Row & { run: Doc<'runs'>; machine: Doc<'machines'>; threadRef: string }

export async function requireThread(ctx: QueryCtx & { caller: Doc<'members'> }, id: SurfaceId): Promise<Thread> {
  const runId = ctx.db.normalizeId('runs', id) ?? refuseNotFound()
  return (await threadOf(ctx, await requireReadableRun(ctx, ctx.caller, runId))) ?? refuseNotFound()
}

/** Null for a run of another kind. */
export async function threadOf(ctx: QueryCtx, run: Doc<'runs'> | null): Promise<Thread | null> {
  if (run?.threadRef === undefined) return null
  const row = await ctx.db
    .query('threads')
    .withIndex('by_run', (q) => q.eq('runId', run._id))
    .first()
  return row && { ...row, run, machine: await getRow(ctx, row.machineId), threadRef: run.threadRef }
}

/**
 * A bridge names a thread by its run's id or by T3 Code's, and may have ended before it told that one. A thread that was
 * shared twice has two runs: the newer counts.
 */
export async function findThreadOn(ctx: QueryCtx, machineId: Id<'machines'>, ref: string): Promise<Thread | null> {
  const runId = ref.startsWith(ZOZU_THREAD_PREFIX) ? ref.slice(ZOZU_THREAD_PREFIX.length) : ref
  const named = await findRow(ctx, 'runs', runId)
  if (named?.machineId === machineId) return threadOf(ctx, named)
  const newest = await ctx.db
    .query('runs')
    .withIndex('by_machine_thread', (q) => q.eq('machineId', machineId).eq('threadRef', ref))
    .order('desc')
    .first()
  return threadOf(ctx, newest)
}

/** Whether what its bridge says about its ref still comes to this run. */
export async function isCurrent(ctx: QueryCtx, thread: Thread): Promise<boolean> {
  return (await findThreadOn(ctx, thread.machineId, thread.threadRef))?._id === thread._id
}

export async function openThreadsOn(ctx: QueryCtx, machineId: Id<'machines'>): Promise<Thread[]> {
  const threads = (await goingRunsOn(ctx, machineId)).map((run) => threadOf(ctx, run))
  return (await Promise.all(threads)).filter((thread) => thread !== null)
}

export function isOpen({ run }: Thread): boolean {
  return run.endedAt === undefined
}

export async function changeThread(ctx: MutationCtx, thread: Thread, fields: Partial<Row>): Promise<void> {
  if (differs<Row>(thread, fields)) await ctx.db.patch(thread._id, fields)
}

export function bridgeTakes({ machine }: Pick<Thread, 'machine'>, feature: BridgeFeature): boolean {
  return machine.features.includes(feature)
}

export function requireFeature(thread: Pick<Thread, 'machine'>, feature: BridgeFeature): void {
  if (!bridgeTakes(thread, feature)) refuse('conflict', updateFirst(thread.machine))
}

export function updateFirst({ name }: Doc<'machines'>): string {
  return `Update Varlo Roda on ${name} first.`
}

/** The bridge takes input from the driver alone, and without one from whoever linked the machine. */
export async function driverForBridge(ctx: QueryCtx, { run, machine }: Thread): Promise<ActorRef> {
  return named(await getMember(ctx, run.driver ?? machine.linkedBy))
}
