import { type BridgeMessageOf, isAtWork, isFinished, type ReportedRunState } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { HOUR_MS } from '../../lib/durations'
import { findQueued, queueToBridge } from '../bridge/inbox'
import { getMember } from '../members/members'
import { changeRun, reopenRun } from '../runs/lifecycle'
import { goingRunsOn } from '../runs/runs'
import { whyBarredFrom, whyWithdrawn } from '../runs/startChecks'
import { dropEntry, entryThatStarted, queuedRunStarted } from '../tasks/queue'
import { findQueueEntry } from '../tasks/queueEntries'
import { askToStop, endThread } from './ending'
import { shortened } from './items'
import { changeThread, isOpen, type Thread, threadOf } from './threads'

const LATEST_START_MS = HOUR_MS

// A start is refused, or it is seen to have worked. Without either nobody knows: T3 Code may have begun all the same.

/** T3 Code has shown the thread. */
export async function startConfirmed(ctx: MutationCtx, thread: Thread): Promise<void> {
  if (!thread.starting) return
  await changeThread(ctx, thread, { starting: undefined })
  const start = await findStart(ctx, thread.runId)
  if (start) await ctx.db.delete(start._id)
  await queuedRunStarted(ctx, thread.run)
}

/** A bridge that only got no answer says so of what has long started, too. */
export async function startFailed(ctx: MutationCtx, thread: Thread, report: BridgeMessageOf<'thread_start_failed'>) {
  const isRefused = report.reason !== 't3_unavailable'
  if (isAtWork(thread.run.state) || !(thread.starting || isRefused)) return
  await endThread(ctx, thread, 'failed', shortened([report.reason, report.detail].filter(Boolean).join(': '), 2_000))
}

/** The bridge that had them in hand has ended without a word. T3 Code takes the same launch only once. */
export async function repeatStarts(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  if (machine.sharingStopped) return
  for (const run of await goingRunsOn(ctx, machine._id)) {
    const start = run.state === 'unknown' ? await findStart(ctx, run._id) : null
    const thread = start && (await threadOf(ctx, run))
    if (!start || !thread?.starting) continue
    // Nobody expects it to begin any more. Only a task in the queue waits for its machine however long.
    if (Date.now() >= run.startedAt + LATEST_START_MS && !(await entryThatStarted(ctx, run))) {
      await endThread(ctx, thread, 'failed', 'Its bridge came back too late to start it.')
      continue
    }
    if (start.isRepeated) continue
    if (await findQueued(ctx, machine._id, thread.startSeq ?? 0)) continue
    const { harness, repo } = run
    const { runId, startedBy, accountable, cwd, prompt, runtimeMode } = start
    const about = { runId, harness, repo, startedBy, accountable, cwd, prompt, runtimeMode }
    const startSeq = await queueToBridge(ctx, machine, { type: 'start_thread', ...about, access: thread.access })
    await changeThread(ctx, thread, { startSeq })
    await ctx.db.patch(start._id, { isRepeated: true })
  }
}

/**
 * Its run has ended, and its start was never confirmed. At work nevertheless, it is shown again, or stopped if that is what
 * ended it. Gives whether it goes on.
 */
export async function takeLateStart(ctx: MutationCtx, thread: Thread, state: ReportedRunState): Promise<boolean> {
  const { run, machine } = thread
  const hasWorked = isAtWork(state) || state === 'done'
  const start = isOpen(thread) || !thread.starting || state === 'unknown' ? null : await findStart(ctx, run._id)
  if (!start) return false
  if (run.state === 'failed' && hasWorked && (await mayGoOn(ctx, run, machine))) {
    const entry = run.taskId && (await findQueueEntry(ctx, run.taskId))
    // Or its task would be begun a second time.
    if (entry && !entry.runId) await dropEntry(ctx, entry)
    await changeThread(ctx, thread, { forgetAt: undefined, lastTurnKnown: undefined })
    await reopenRun(ctx, run)
    return true
  }
  // Else its person has set it to work, and what they do there is their own.
  const isFromRoom = start.prompt !== undefined && Date.now() < (run.endedAt ?? 0) + LATEST_START_MS
  if (isFinished({ state }) || !isFromRoom) await changeThread(ctx, thread, { starting: undefined })
  else await changeRun(ctx, run, { stopConfirmation: 'unverified', stopRequestId: await askToStop(ctx, thread) })
  return false
}

/** For a run that didn't start, so that it can be started again like this. */
export async function firstPrompt(ctx: QueryCtx, { runId }: Thread): Promise<string | undefined> {
  return (await findStart(ctx, runId))?.prompt
}

async function mayGoOn(ctx: QueryCtx, run: Doc<'runs'>, machine: Doc<'machines'>): Promise<boolean> {
  if (!run.startedBy || (await whyWithdrawn(ctx, run))) return false
  return !(await whyBarredFrom(ctx, await getMember(ctx, run.startedBy), machine))
}

function findStart(ctx: QueryCtx, runId: Id<'runs'>): Promise<Doc<'threadStarts'> | null> {
  return ctx.db
    .query('threadStarts')
    .withIndex('by_run', (q) => q.eq('runId', runId))
    .first()
}
