import { type BridgeMessage, type BridgeMessageOf, isAtWork, isFinished } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { normalizeRepo } from '../../lib/repos'
import { logActivity } from '../activity/activity'
import { queueToBridge } from '../bridge/inbox'
import { voiceOf } from '../machines/voice'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import { addRun, changeRun, takeReportedState } from '../runs/lifecycle'
import { isKnownToTeam, isPrivateTo } from '../runs/rights'
import { openViewer } from '../runs/viewer'
import { tellBridgeOfWaiting } from '../runs/waitingMessages'
import { takeClampedAccess } from '../surfaces/access'
import { driverRejected, setDriver } from '../surfaces/control'
import { addThread } from './adding'
import { endThread, stopConfirmed, stopFailed, takeStopResult } from './ending'
import { shortened, takeHistoryPage, takeItems } from './items'
import { takeMessageResult } from './messages'
import { keepModeWithinCap, modeRefused, takeMode } from './modes'
import { startConfirmed, startFailed, takeLateStart } from './starts'
import { threadSurface } from './surface'
import { bridgeTakes, changeThread, findThreadOn, isOpen, type Thread } from './threads'
import { takeDiff } from './viewing'

const MAX_TITLE_LENGTH = 300
const ANSWER_REFUSALS = ['not_driver', 'stale_prompt', 'no_pending_question', 'invalid_answer', 'answer_failed']

export type ThreadReport = Extract<BridgeMessage, { type: `thread_${string}` }>
type StateReport = BridgeMessageOf<'run_state_changed'>

export function isThreadReport(report: BridgeMessage): report is ThreadReport {
  return report.type.startsWith('thread_')
}

export async function takeThreadReport(ctx: MutationCtx, machineId: Id<'machines'>, report: ThreadReport) {
  const thread = await findThreadOn(ctx, machineId, 'runId' in report ? report.runId : report.threadRef)
  if (!thread) return
  const { run } = thread
  // These count after its end too.
  switch (report.type) {
    case 'thread_bound':
      if (thread.threadRef === run._id) await changeRun(ctx, run, { threadRef: report.threadRef })
      return
    case 'thread_items':
      return takeItems(ctx, thread, report)
    case 'thread_history_page':
      return takeHistoryPage(ctx, thread, report)
    case 'thread_diff':
      return takeDiff(ctx, thread, report)
    case 'thread_message_result':
      return takeMessageResult(ctx, thread, report)
    case 'thread_stop_result':
      return takeStopResult(ctx, thread, report)
    case 'thread_closed':
      await changeThread(ctx, thread, { closed: true })
      if (isOpen(thread)) await endThread(ctx, thread, 'stopped')
      return
  }
  if (!isOpen(thread)) return
  switch (report.type) {
    case 'thread_start_failed':
      return startFailed(ctx, thread, report)
    case 'thread_access':
      return takeClampedAccess(ctx, threadSurface(thread), report.access)
    case 'thread_mode':
      return takeMode(ctx, thread, report)
    case 'thread_approval_result': {
      const { promptId, requestId, status } = report
      const fits = run.approvalAttempt?.promptId === promptId && run.approvalAttempt.requestId === requestId
      if (fits) await changeRun(ctx, run, { approvalAttempt: { promptId, requestId, status } })
      return
    }
    default:
      return report satisfies never
  }
}

export async function takeThreadRejection(ctx: MutationCtx, thread: Thread, report: BridgeMessageOf<'input_rejected'>) {
  const { reason, memberId, runtimeMode } = report
  const { questionAnswer } = thread.run
  if (!isOpen(thread)) return
  if (runtimeMode) await modeRefused(ctx, thread, runtimeMode, reason)
  else if (reason === 'driver_change_rejected') await driverRejected(ctx, threadSurface(thread), memberId)
  else if (reason === 'stop_failed') await stopFailed(ctx, thread.run, 'refused')
  else if (ANSWER_REFUSALS.includes(reason) && questionAnswer) {
    await changeRun(ctx, thread.run, { questionAnswer: { ...questionAnswer, at: 0 } })
  }
}

export async function takeThreadState(ctx: MutationCtx, machineId: Id<'machines'>, ref: string, report: StateReport) {
  const machine = await getRow(ctx, machineId)
  if (machine.sharingStopped) return
  let known = await findThreadOn(ctx, machineId, ref)
  if (known && (await takeLateStart(ctx, known, report.state))) known = await findThreadOn(ctx, machineId, ref)
  const isNew = !known || (!isOpen(known) && beginsAnew(known, report))
  const thread = isNew ? await addFoundThread(ctx, machine, ref, report, known) : known
  if (thread && isNew) await keepModeWithinCap(ctx, thread)
  if (thread && isOpen(thread)) await takeState(ctx, thread, report)
  else if (thread && (report.state === 'stopped' || (report.fromThreadSnapshot && isFinished(report)))) {
    await stopConfirmed(ctx, thread.run)
  }
}

/** A thread picked on the computer was shared again, or is at work again after a stop that took. */
function beginsAnew({ startSeq, closed, run }: Thread, { state }: StateReport): boolean {
  if (startSeq !== undefined) return false
  return closed === true || (run.stopConfirmation === undefined && isAtWork(state))
}

/** Whoever linked the machine drives, answers and stops it. */
async function addFoundThread(
  ctx: MutationCtx,
  machine: Doc<'machines'>,
  threadRef: string,
  { harness = 't3code', repo }: StateReport,
  earlier: Thread | null,
): Promise<Thread | null> {
  const starter = await getMember(ctx, machine.linkedBy)
  const voice = await voiceOf(ctx, machine)
  const staysPrivate = earlier && (await keepsPrivacy(ctx, earlier, starter))
  const run = await addRun(ctx, {
    teamId: machine.teamId,
    machineId: machine._id,
    harness: shortened(harness, MAX_TITLE_LENGTH),
    repo: repo && normalizeRepo(shortened(repo)),
    startedBy: starter._id,
    starterName: starter.name,
    voice,
    hearing: earlier?.run.hearing,
    taskChannelId: staysPrivate ? earlier.run.taskChannelId : undefined,
  })
  // A bridge tells a mode only when it changes, or when the thread is shared anew.
  const mode = earlier && !earlier.closed && { mode: earlier.mode, modes: earlier.modes }
  await addThread(ctx, run, machine, { threadRef, ...mode })
  const thread = await findThreadOn(ctx, machine._id, run._id)
  if (!thread) return null
  const surface = threadSurface(thread)
  const hasLeft = starter.removedAt !== undefined
  // The bridge still knows the driver and the access of the earlier run.
  if (earlier) await queueToBridge(ctx, machine, surface.accessMessage(thread.access))
  if (earlier || hasLeft) await setDriver(ctx, surface, hasLeft ? undefined : starter)
  if (!hasLeft && !staysPrivate) {
    await logActivity(ctx, voice ? await getMember(ctx, voice) : starter, 'run.started', run._id)
  }
  return findThreadOn(ctx, machine._id, run._id)
}

/**
 * A new run shows the whole conversation, so one that was filed under a private task stays with those who saw it.
 * Only its person, when shut out of it themselves, gets it back by sharing it anew.
 */
async function keepsPrivacy(ctx: MutationCtx, { run, closed }: Thread, starter: Doc<'members'>): Promise<boolean> {
  if (await isKnownToTeam(ctx, run)) return false
  return !closed || !(await isPrivateTo(openViewer(ctx, starter), run))
}

async function takeState(ctx: MutationCtx, thread: Thread, report: StateReport): Promise<void> {
  const { runId, run: before } = thread
  const title = !thread.hasOwnTitle && report.title?.trim()
  if (title) await changeRun(ctx, before, { title: shortened(title, MAX_TITLE_LENGTH) })
  await takeReportedState(ctx, await getRow(ctx, runId), report)
  const run = await getRow(ctx, runId)
  await startConfirmed(ctx, { ...thread, run })
  // A bridge claims nothing for a thread that it doesn't share yet, or can't reach.
  if (before.state === 'unknown' || report.fromThreadSnapshot) await tellBridgeOfWaiting(ctx, run)

  if (!isFinished(run)) {
    if (report.fromThreadSnapshot) await stopFailed(ctx, run, 'not_confirmed')
  } else if (run.stopRequestId || !bridgeTakes(thread, 'thread_closed')) {
    await endThread(ctx, { ...thread, starting: undefined }, 'stopped')
  } else await changeRun(ctx, run, { stopFailure: undefined })
}
