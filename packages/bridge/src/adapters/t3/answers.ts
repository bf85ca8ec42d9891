import { ANSWER_LENGTH_MAX, type Answers, type ThreadApprovalResultStatus } from '@varlo/protocol'
import type { ApprovalOutcome, ApprovalRefusal, QuestionRefusal } from '../threadTypes'
import type { T3Client } from './client'
import type { PendingPrompt } from './prompts'
import { isT3Error } from './t3client'
import { asksApproval } from './threadRules'

type Approval = { promptId: string; answer: 'allow' | 'deny'; requestId?: string }
type Response = { commandId: string } & ({ decision: string } | { answers: Answers })

export async function answerApproval(client: T3Client, ref: string, approval: Approval): Promise<ApprovalOutcome> {
  const { connection, scope, states } = client
  const { promptId, answer, requestId } = approval
  const either = (status: ThreadApprovalResultStatus, refusal?: ApprovalRefusal) => (requestId ? status : refusal)
  const threadId = scope.threadId(ref)
  if (requestId && !connection.synced) return 'unavailable'
  if (!scope.allows(threadId)) return either('refused', 'no_pending_approval')
  const kept = states.pending.get(threadId)
  if (kept?.prompt.kind !== 'approval') {
    const stillAsks = asksApproval(states.environment.threads.get(threadId))
    return either(stillAsks ? 'unavailable' : 'obsolete', 'no_pending_approval')
  }
  if (kept.prompt.promptId !== promptId) return either('obsolete', 'stale_prompt')
  const decision = answer === 'allow' ? 'accept' : 'decline'
  if (kept.decisions && !kept.decisions.includes(decision)) return either('refused', 'no_pending_approval')

  const isUnchanged = states.whileUnchanged(threadId)
  const commandId = `varlo-room:answer:${requestId ?? promptId}`
  const outcome = await respond(client, threadId, kept, { commandId, decision })
  if (outcome === 'gone') return either('obsolete', 'stale_prompt')
  if (outcome === 'failed') return either('unknown', 'answer_failed')
  if (!requestId && isUnchanged()) reportWorking(client, threadId)
  return either('delivered')
}

export async function answerQuestion(
  client: T3Client,
  ref: string,
  promptId: string,
  answers: Answers,
): Promise<QuestionRefusal | undefined> {
  const { scope, states } = client
  const threadId = scope.threadId(ref)
  const kept = scope.allows(threadId) ? states.pending.get(threadId) : undefined
  const questions = kept?.prompt.questions
  if (!kept || !questions) return 'no_pending_question'
  if (kept.prompt.promptId !== promptId) return 'stale_prompt'
  const ownIds = new Map(questions.map(({ id }, index) => [id, kept.questionIds?.[index]]))
  const given = Object.entries(answers).map(([id, answer]) => [ownIds.get(id) ?? '', answer] as const)
  const fits = ([id, answer]: (typeof given)[number]) =>
    id !== '' && [answer].flat().every(({ length }) => length <= ANSWER_LENGTH_MAX)
  if (given.length === 0 || !given.every(fits)) return 'invalid_answer'

  const isUnchanged = states.whileUnchanged(threadId)
  // What T3 Code has refused under one id, it may refuse under that for good.
  const attempt = kept.refusals ? `${promptId}:${kept.refusals}` : promptId
  const response = { commandId: `varlo-room:answer:${attempt}`, answers: Object.fromEntries(given) }
  const outcome = await respond(client, threadId, kept, response)
  if (outcome !== 'taken') return outcome === 'gone' ? 'stale_prompt' : 'answer_failed'
  // What the thread has said since is newer: it may have finished already, or be asking again.
  if (isUnchanged()) reportWorking(client, threadId)
  return undefined
}

/** After a failure the prompt is put back, so that it can be answered again. */
async function respond({ connection, states }: T3Client, threadId: string, kept: PendingPrompt, response: Response) {
  const { rpc } = connection
  const isUnchanged = states.whileUnchanged(threadId)
  states.pending.delete(threadId)
  try {
    await connection.dispatch({ type: 'runtime-request.respond', threadId, requestId: kept.requestId, ...response })
    return 'taken'
  } catch (error) {
    const refusals = (kept.refusals ?? 0) + (isT3Error(error, 'rpc') ? 1 : 0)
    if (connection.rpc !== rpc || !states.environment.threads.has(threadId)) return 'failed'
    const prompt = await states.prompts.promptFor(threadId, kept.requestId).catch(() => kept)
    if (connection.rpc !== rpc) return 'failed'
    if (prompt && isUnchanged() && !states.pending.has(threadId)) states.pending.set(threadId, { ...prompt, refusals })
    return prompt ? 'failed' : 'gone'
  }
}

function reportWorking({ states }: T3Client, threadId: string): void {
  const thread = states.environment.threads.get(threadId)
  if (thread) states.send(thread, { state: 'working' })
}
