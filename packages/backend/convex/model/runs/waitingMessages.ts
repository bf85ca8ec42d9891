import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { queueToBridge } from '../bridge/inbox'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import { runHears } from './rights'
import { goingRunsOn, sourceOf } from './runs'

const MAX_WAITING = 200
const MAX_COPIES = 1_000

type RunMessage = Doc<'runMessages'>

export type NewRunMessage = Pick<RunMessage, 'messageId' | 'pairMessageId' | 'text' | 'from' | 'fromRun'>

/** False when too many wait already. One that the run will never take is kept as failed, for its driver to see. */
export async function addRunMessage(ctx: MutationCtx, run: Doc<'runs'>, message: NewRunMessage): Promise<boolean> {
  const error = run.endedAt === undefined ? await unheard(ctx, run, message) : 'run_ended'
  if (!error && (await countWaiting(ctx, run._id)) >= MAX_WAITING) return false
  const status = error ? 'failed' : 'waiting'
  await ctx.db.insert('runMessages', { ...message, runId: run._id, at: Date.now(), status, error, handovers: 0 })
  if (!error) await tellBridgeOfWaiting(ctx, run)
  return true
}

export async function unheard(ctx: QueryCtx, run: Doc<'runs'>, { from, messageId }: NewRunMessage) {
  if (!from || run.hears === 'anyone') return undefined
  const isRelayed = messageId && (await getRow(ctx, messageId)).relayed
  return isRelayed || !(await runHears(ctx, run, await getMember(ctx, from))) ? 'not_heard' : undefined
}

/** For a message that was deleted: runs that haven't taken it never get it. */
export async function dropRunMessages(ctx: MutationCtx, messageId: Id<'messages'>): Promise<void> {
  for (const copy of await copiesOf(ctx, messageId)) {
    if (copy.status === 'waiting') await ctx.db.patch(copy._id, { status: 'failed', error: 'deleted' })
  }
  await recallRunMessages(ctx, messageId)
}

/** For a message that was changed: a bridge may have claimed it for the end of a long command. */
export async function recallRunMessages(ctx: MutationCtx, messageId: Id<'messages'>): Promise<void> {
  for (const { status, runId } of await copiesOf(ctx, messageId)) {
    if (status === 'claimed') await recallClaims(ctx, await getRow(ctx, runId))
  }
}

/** The bridge gives back what the run hasn't heard yet, and claims it anew. */
export async function recallClaims(ctx: MutationCtx, { _id, terminalId, machineId }: Doc<'runs'>): Promise<void> {
  if (!terminalId || !machineId || !(await withStatus(ctx, _id, 'claimed').first())) return
  const machine = await getRow(ctx, machineId)
  await queueToBridge(ctx, machine, { type: 'run_messages_changed', terminalId }, `changed:${_id}`)
}

function copiesOf(ctx: QueryCtx, messageId: Id<'messages'>): Promise<RunMessage[]> {
  return ctx.db
    .query('runMessages')
    .withIndex('by_message', (q) => q.eq('messageId', messageId))
    .take(MAX_COPIES)
}

export function findCopy(ctx: QueryCtx, runId: Id<'runs'>, messageId: Id<'messages'>): Promise<RunMessage | null> {
  return ctx.db
    .query('runMessages')
    .withIndex('by_message', (q) => q.eq('messageId', messageId).eq('runId', runId))
    .first()
}

/** Claimed ones are left out. */
export async function countWaiting(ctx: QueryCtx, runId: Id<'runs'>): Promise<number> {
  return (await messagesWithStatus(ctx, runId, 'waiting')).length
}

/** Oldest first. Claims that came back can take the waiting ones past their limit. */
export function messagesWithStatus(ctx: QueryCtx, runId: Id<'runs'>, status: RunMessage['status']) {
  return withStatus(ctx, runId, status).take(10 * MAX_WAITING)
}

/** A bridge claims only after a notice, so every way back to waiting must end here. */
export async function tellBridgeOfWaiting(ctx: MutationCtx, run: Doc<'runs'>): Promise<void> {
  const source = sourceOf(run)
  if (!source || !run.machineId || !(await withStatus(ctx, run._id, 'waiting').first())) return
  const machine = await getRow(ctx, run.machineId)
  if (source.kind === 'thread' && !machine.features.includes('thread_run_messages')) return
  await queueToBridge(ctx, machine, { type: 'run_messages_waiting', source }, `messages:${run._id}`)
}

export async function repeatWaitingNotices(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  for (const run of await goingRunsOn(ctx, machine._id)) await tellBridgeOfWaiting(ctx, run)
}

function withStatus(ctx: QueryCtx, runId: Id<'runs'>, status: RunMessage['status']) {
  return ctx.db.query('runMessages').withIndex('by_run_status', (q) => q.eq('runId', runId).eq('status', status))
}
