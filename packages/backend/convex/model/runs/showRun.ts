import type { Prompt, ReportedRunState } from '@varlo/protocol'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MemberRef } from '../members/memberRefs'
import { isPrivateTo, mayAnswerRun, mayReplyTo, maySeeRun, mayStopRun } from './rights'
import type { Viewer } from './viewer'

export interface RunAgent extends MemberRef {
  agentId: Id<'agents'>
}

export interface Run {
  runId: Id<'runs'>
  taskId?: Id<'tasks'>
  title?: string
  harness: string
  state: ReportedRunState
  stateChangedAt: number
  startedAt: number
  endedAt?: number
  prompt?: Prompt
  lastAnswer?: { at: number; by: MemberRef; answer: 'allow' | 'deny'; action?: string }
  driver?: MemberRef
  machine?: { machineId: Id<'machines'>; name: string }
  repo?: string
  folder?: string
  terminalId?: Id<'terminals'>
  threadRef?: string
  spaceId?: Id<'spaces'>
  approvalAttempt?: Omit<NonNullable<Doc<'runs'>['approvalAttempt']>, 'requestId'>
  questionAnswer?: Doc<'runs'>['questionAnswer']
  stopConfirmation?: Doc<'runs'>['stopConfirmation']
  stopFailure?: Doc<'runs'>['stopFailure']
  joined?: boolean
  private?: boolean
  settled?: boolean
  failReason?: string
  stoppedWithBridge?: boolean
  a2a?: { agent: RunAgent }
  given?: { agent: RunAgent }
  /** Whether the viewer may answer what it asks. */
  mayAnswer?: boolean
  /** Whether the viewer may write to the outside agent that works on it. */
  canReply?: boolean
  /** Whether the viewer may stop what an outside agent works on. */
  mayStop?: boolean
}

/** The one way in which a run reaches a reader; null for one that is hidden from them. */
export async function showRun(viewer: Viewer, run: Doc<'runs'>): Promise<Run | null> {
  if (!maySeeRun(viewer.member, run)) return null
  const { _id: runId, harness, state, stateChangedAt, startedAt, endedAt, terminalId, joined } = run
  const machine = run.machineId && (await viewer.linkedMachine(run.machineId))
  const agent = run.givenTo && (await viewer.agent(run.givenTo))
  const outside = {
    runId,
    harness,
    state,
    stateChangedAt,
    startedAt,
    endedAt,
    driver: run.driver && (await viewer.memberRef(run.driver)),
    machine: machine && { machineId: machine._id, name: machine.name },
    terminalId,
    threadRef: run.threadRef,
    spaceId: run.spaceId,
    stopConfirmation: run.stopConfirmation,
    stopFailure: run.stopFailure,
    joined,
    settled: run.settledAt !== undefined || undefined,
    ...(agent && (harness === 'a2a' ? { a2a: { agent } } : { given: { agent } })),
  }
  if (await isPrivateTo(viewer, run)) return { ...outside, private: true }
  const { taskId, title, prompt, repo, folder, failReason, stoppedWithBridge } = run
  const { questionAnswer, approvalAttempt: attempt } = run
  const approvalAttempt = attempt && { promptId: attempt.promptId, status: attempt.status }
  const lastAnswer = run.lastAnswer && { ...run.lastAnswer, by: await viewer.memberRef(run.lastAnswer.by) }
  // A conversation over A2A goes on after its run has ended.
  const canReply = agent && (harness === 'a2a' || endedAt === undefined) && (await mayReplyTo(viewer, run))
  const mayStop = agent && endedAt === undefined && (await mayStopRun(viewer, run))
  const mayAnswer = prompt && (await mayAnswerRun(viewer, run))
  // Spread first, it would make each of an Inbox's hundreds of runs fifty times as slow.
  return {
    mayAnswer,
    canReply,
    mayStop,
    taskId,
    title,
    prompt,
    lastAnswer,
    approvalAttempt,
    questionAnswer,
    repo,
    folder,
    failReason,
    stoppedWithBridge,
    ...outside,
  }
}

export async function showRuns(viewer: Viewer, runs: Doc<'runs'>[]): Promise<Run[]> {
  const shown = await Promise.all(runs.map((run) => showRun(viewer, run)))
  return shown.filter((run) => run !== null)
}
