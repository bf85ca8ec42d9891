import { ANSWER_LENGTH_MAX, type Answers, type Question } from '@varlo/protocol'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { MINUTE_MS } from '../../lib/durations'
import { refuse } from '../functions/refuse'
import { getRow } from '../rows'
import { changeRun } from '../runs/lifecycle'

/** An answer that may have reached the agent is never given a second time. */
export function isAnswerLocked({ approvalAttempt }: Doc<'runs'>, promptId: string): boolean {
  return approvalAttempt?.promptId === promptId && !['refused', 'unavailable'].includes(approvalAttempt.status)
}

/** For a bridge that tells what became of an answer. */
export async function beginAttempt(ctx: MutationCtx, runId: Id<'runs'>, promptId: string) {
  const requestId = crypto.randomUUID()
  await ctx.scheduler.runAfter(MINUTE_MS, internal.threads.checkAnswer, { runId, requestId })
  return { promptId, requestId, status: 'pending' } as const
}

export async function giveUpAttempt(ctx: MutationCtx, runId: Id<'runs'>, requestId: string): Promise<void> {
  const run = await getRow(ctx, runId)
  const attempt = run.approvalAttempt
  if (attempt?.requestId !== requestId || attempt.status !== 'pending') return
  await changeRun(ctx, run, { approvalAttempt: { ...attempt, status: 'unknown' } })
}

export function requireFittingAnswers(questions: Question[], answers: Answers): void {
  const given = new Map(Object.entries(answers))
  if ([...given.keys()].some((id) => !questions.some((question) => question.id === id))) {
    refuse('invalid', "One of these answers is to a question that wasn't asked.")
  }
  for (const question of questions) {
    const answer = given.get(question.id) ?? []
    const texts = [answer].flat()
    if (!texts.some((text) => text.trim())) refuse('invalid', `Answer "${question.header}" too.`)
    if (texts.some((text) => text.length > ANSWER_LENGTH_MAX)) {
      refuse('invalid', `An answer holds at most ${ANSWER_LENGTH_MAX} characters.`)
    }
    if (!isAllowed(question, answer)) refuse('invalid', `"${question.header}" doesn't take that answer.`)
  }
}

function isAllowed({ options, multiSelect, allowCustomAnswer }: Question, answer: Answers[string]): boolean {
  const isLabel = (text: string) => options.some(({ label }) => label === text)
  if (typeof answer === 'string') return allowCustomAnswer === true || isLabel(answer)
  return multiSelect === true && answer.length <= options.length && answer.every(isLabel)
}
