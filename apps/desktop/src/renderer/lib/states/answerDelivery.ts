import type { RunState } from './runWords'

/** How long an answer may take through a bridge that doesn't confirm delivery. */
export const DELIVERY_MS = 15_000

type ConfirmedDelivery = 'pending' | 'delivered' | 'unknown' | 'obsolete' | 'refused' | 'unavailable'
export type AnswerDelivery = 'none' | 'sending' | 'failed' | ConfirmedDelivery

export interface AnsweredRun {
  state: RunState
  stateChangedAt: number
  prompt?: { kind: string; promptId?: string }
  /** Only a bridge that confirms delivery sets this. */
  approvalAttempt?: { promptId: string; status: ConfirmedDelivery }
  lastAnswer?: { at: number }
}

const DETAILS: Partial<Record<AnswerDelivery, string>> = {
  pending: 'Answer requested. Waiting for T3 Code to confirm.',
  delivered: "T3 Code accepted the answer. Roda hasn't verified that the coding agent received it.",
  unknown: "Couldn't confirm delivery. Check it in T3 Code. Roda can't take a second answer for this prompt.",
  obsolete: 'This approval changed in T3 Code. Check the current prompt there.',
  refused: 'T3 Code refused the answer.',
  unavailable: "Couldn't reach T3 Code with your answer.",
  failed: "Couldn't deliver your answer, try again.",
}

const LOCKING: readonly AnswerDelivery[] = ['sending', 'pending', 'delivered', 'unknown', 'obsolete']

/** How far the answer to a run's approval has got. */
export function answerState(run: AnsweredRun, now: number): AnswerDelivery {
  const deadline = legacyAnswerDeadline(run)
  if (deadline === undefined) return confirmedAnswerState(run) ?? 'none'
  return now < deadline ? 'sending' : 'failed'
}

/** When an unconfirmed answer counts as lost. A surface needs a clock for the answer only while there is one. */
export function legacyAnswerDeadline(run: AnsweredRun): number | undefined {
  const { lastAnswer, prompt } = run
  if (run.state !== 'waiting' || run.approvalAttempt || (prompt && prompt.kind !== 'approval')) return undefined
  // An older answer belongs to an earlier prompt.
  return lastAnswer && lastAnswer.at >= run.stateChangedAt ? lastAnswer.at + DELIVERY_MS : undefined
}

export function confirmedAnswerState({ state, prompt, approvalAttempt }: AnsweredRun): ConfirmedDelivery | undefined {
  if (state !== 'waiting' || prompt?.kind !== 'approval') return undefined
  return approvalAttempt?.promptId === prompt.promptId ? approvalAttempt?.status : undefined
}

export function answerDetail(delivery: AnswerDelivery): string | undefined {
  return DETAILS[delivery]
}

/** No second answer may be given to this prompt. */
export function answerLocked(delivery: AnswerDelivery): boolean {
  return LOCKING.includes(delivery)
}
