import { type ActorRef, isRuntimeMode, type Received, type RuntimeMode, runtimeModeRank } from '@varlo/protocol'
import { isT3Error } from '../adapters/t3/t3client'
import type { ApprovalOutcome } from '../adapters/threadTypes'
import { type ThreadNeeds, tell } from './needs'

type FromMember = { threadRef: string; from: ActorRef }

/** Anyone may make a thread more careful. Only its driver may allow it more. */
export async function setMode(needs: ThreadNeeds, message: Received<'set_thread_mode'>): Promise<void> {
  const { threadRef, runtimeMode: mode } = message
  if (!isRuntimeMode(mode)) return reject(needs, message, 'mode_failed')
  const threadId = needs.tables.threadId(threadRef)
  const current = needs.tables.modes.get(threadId)?.runtimeMode
  const lowers = runtimeModeRank(mode) < runtimeModeRank(current)
  if (!lowers && !isDriver(needs, message)) return reject(needs, message, 'not_driver', mode)
  const asked = needs.control()?.setMode?.(threadRef, mode)
  const reason = asked ? await asked.catch(() => 'mode_failed') : 't3_unavailable'
  if (reason) return reject(needs, message, reason, mode)
  // T3 Code reports only changes, and the room waits for a word.
  if (mode === current) await tellMode(needs, threadId)
}

export async function tellMode(needs: ThreadNeeds, threadRef: string): Promise<void> {
  const mode = needs.tables.modes.get(threadRef)
  if (!mode || !needs.sharing.isOn || !needs.outbox.roomTakes('thread_modes')) return
  await tell(needs, { type: 'thread_mode', threadRef, ...mode })
}

export async function interrupt(needs: ThreadNeeds, message: Received<'interrupt_thread'>): Promise<void> {
  if (!isDriver(needs, message)) return reject(needs, message, 'not_driver')
  const asked = needs.control()?.interrupt?.(message.threadRef)
  const outcome = asked?.then((wasRunning) => (wasRunning ? undefined : 'nothing_running')).catch(() => 'stop_failed')
  await reject(needs, message, outcome ? await outcome : 't3_unavailable')
}

export async function answerQuestion(needs: ThreadNeeds, message: Received<'answer_question'>): Promise<void> {
  if (!isDriver(needs, message)) return reject(needs, message, 'not_driver')
  const asked = needs.control()?.answerQuestion?.(message.threadRef, message.promptId, message.answers)
  await reject(needs, message, asked ? await asked.catch(() => 'answer_failed') : 'no_pending_question')
}

export async function answerApproval(needs: ThreadNeeds, threadRef: string, message: Received<'answer_prompt'>) {
  const { from, promptId, answer } = message
  const requestId = needs.outbox.confirmsApprovals ? message.requestId : undefined
  const control = needs.control()
  const mayAnswer = isDriver(needs, { threadRef, from })
  const ask = () => control?.answer(threadRef, promptId, answer, requestId).catch(() => 'answer_failed' as const)
  if (requestId) {
    const status = !control ? 'unavailable' : mayAnswer ? statusOf(await ask()) : 'refused'
    return tell(needs, { type: 'thread_approval_result', threadRef, promptId, requestId, status })
  }
  if (!needs.sharing.isOn) return
  const reason = !mayAnswer ? 'not_driver' : control ? await ask() : 'no_pending_approval'
  if (reason) await tell(needs, { type: 'input_rejected', terminalId: threadRef, memberId: from.memberId, reason })
}

export async function stopThread(needs: ThreadNeeds, message: Received<'stop_thread'>): Promise<void> {
  const { threadRef } = message
  const requestId = needs.outbox.roomTakes('thread_stop_confirmation') ? message.requestId : undefined
  const outcome = needs
    .control()
    ?.stop(threadRef, requestId)
    .catch((error) => (isT3Error(error, 'rpc') ? ('refused' as const) : ('unavailable' as const)))
  const status = outcome ? ((await outcome) ?? 'accepted') : 'unavailable'
  if (requestId) return tell(needs, { type: 'thread_stop_result', threadRef, requestId, status })
  if (status === 'accepted' || status === 'stopped') return
  const memberId = needs.tables.driverOf(threadRef) ?? 'local'
  await tell(needs, { type: 'input_rejected', terminalId: threadRef, memberId, reason: 'stop_failed' })
}

export function isDriver({ tables }: ThreadNeeds, { threadRef, from }: FromMember): boolean {
  return tables.driverOf(threadRef) === from.memberId
}

/** Without a reason it was taken, and nothing is said. */
async function reject(needs: ThreadNeeds, { threadRef, from }: FromMember, reason?: string, runtimeMode?: RuntimeMode) {
  const terminalId = needs.tables.threadId(threadRef)
  if (reason) await tell(needs, { type: 'input_rejected', terminalId, memberId: from.memberId, reason, runtimeMode })
}

function statusOf(outcome: ApprovalOutcome) {
  const saysNothing = outcome === 'stale_prompt' || outcome === 'no_pending_approval' || outcome === 'answer_failed'
  return !outcome || saysNothing ? 'unknown' : outcome
}
