import type { Answers } from '@varlo/protocol'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { queueToBridge } from '../bridge/inbox'
import { refuse } from '../functions/refuse'
import { named } from '../members/memberRefs'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import { changeRun } from '../runs/lifecycle'
import { mayAnswerRun } from '../runs/rights'
import { sourceOf } from '../runs/runs'
import { openViewer } from '../runs/viewer'
import { beginAttempt, isAnswerLocked, requireFittingAnswers } from '../threads/answering'
import { bridgeTakes, driverForBridge, requireFeature, threadOf } from '../threads/threads'

// Where the bridge confirms no answer and the run still waits after this long, the answer counts as lost.
const DELIVERY_MS = 15_000

export async function answerApproval(
  ctx: MutationCtx,
  member: Doc<'members'>,
  run: Doc<'runs'>,
  { answer, promptId }: { answer: 'allow' | 'deny'; promptId: string },
): Promise<void> {
  const { prompt, lastAnswer, stateChangedAt, machineId, driver } = run
  const source = sourceOf(run)
  await requireMayAnswer(ctx, member, run)
  // An empty id matches nothing, or a command that nobody read could be allowed.
  if (prompt?.kind !== 'approval' || !promptId || prompt.promptId !== promptId || !source || !machineId) {
    refuse('conflict', 'That approval has changed.')
  }
  const thread = await threadOf(ctx, run)
  const isConfirmed = thread !== null && bridgeTakes(thread, 'thread_approval_confirmation')
  const isOnItsWay = lastAnswer && lastAnswer.at >= stateChangedAt && Date.now() < lastAnswer.at + DELIVERY_MS
  if (isConfirmed ? isAnswerLocked(run, promptId) : isOnItsWay)
    refuse('conflict', 'This approval was already answered.')
  const machine = requireAnswerable(await getRow(ctx, machineId))
  // The bridge takes an answer from the driver alone, whoever pressed.
  const from = thread ? await driverForBridge(ctx, thread) : driver && named(await getMember(ctx, driver))
  if (!from) refuse('conflict', 'Nobody is in control of this terminal. Take control, then answer.')

  // A wait's time can lie a moment ahead of the clock, and an earlier answer would belong to the wait before.
  const at = Math.max(Date.now(), stateChangedAt)
  const approvalAttempt = isConfirmed ? await beginAttempt(ctx, run._id, promptId) : undefined
  await changeRun(ctx, run, { lastAnswer: { at, by: member._id, answer, action: prompt.action }, approvalAttempt })
  const requestId = approvalAttempt?.requestId
  await queueToBridge(ctx, machine, { type: 'answer_prompt', source, from, promptId, answer, requestId })
}

/** The same prompt may be answered again: its bridge takes only one answer. */
export async function answerQuestions(
  ctx: MutationCtx,
  member: Doc<'members'>,
  run: Doc<'runs'>,
  { promptId, answers }: { promptId: string; answers: Answers },
): Promise<void> {
  await requireMayAnswer(ctx, member, run)
  const thread = await threadOf(ctx, run)
  const questions = promptId && run.prompt?.promptId === promptId && run.prompt.questions
  if (!thread || !questions) refuse('conflict', 'That question has changed.')
  requireFittingAnswers(questions, answers)
  requireAnswerable(thread.machine)
  requireFeature(thread, 'thread_questions')

  await changeRun(ctx, run, { questionAnswer: { promptId, at: Date.now() } })
  const from = await driverForBridge(ctx, thread)
  await queueToBridge(ctx, thread.machine, {
    type: 'answer_question',
    threadRef: thread.threadRef,
    from,
    promptId,
    answers,
  })
}

async function requireMayAnswer(ctx: QueryCtx, member: Doc<'members'>, run: Doc<'runs'>): Promise<void> {
  if (await mayAnswerRun(openViewer(ctx, member), run)) return
  refuse(
    'forbidden',
    'Only whoever is in control of this run, answers for it or owns its task, or an admin can answer.',
  )
}

/** Queued, an answer might allow a command hours later. */
function requireAnswerable(machine: Doc<'machines'>): Doc<'machines'> {
  return machine.online ? machine : refuse('conflict', `${machine.name} is offline, so an answer can't reach it.`)
}
