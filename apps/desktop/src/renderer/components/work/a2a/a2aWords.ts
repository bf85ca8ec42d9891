import type { A2aRunRecord } from '../../../lib/room/records'

export const NOT_FOLLOWED = 'No longer following this run.'

const STATE_LABELS = new Map([
  ['TASK_STATE_SUBMITTED', 'Submitted'],
  ['TASK_STATE_WORKING', 'Working'],
  ['TASK_STATE_INPUT_REQUIRED', 'Needs an answer'],
  ['TASK_STATE_AUTH_REQUIRED', 'Needs a sign-in at its gateway'],
  ['TASK_STATE_COMPLETED', 'Completed'],
  ['TASK_STATE_FAILED', 'Failed'],
  ['TASK_STATE_CANCELED', 'Canceled'],
  ['TASK_STATE_REJECTED', 'Rejected'],
])

export function a2aStateLabel(state: string | undefined): string {
  return state ? (STATE_LABELS.get(state) ?? state) : 'Nothing reported yet'
}

export function deliveryNote({ delivery }: A2aRunRecord): string | undefined {
  if (isInFlight(delivery)) return 'Sending…'
  if (delivery === 'unconfirmed') return "Delivery not confirmed, so it wasn't sent again."
  return delivery === 'failed' ? 'Agent rejected the request.' : undefined
}

export function cancelNote({ cancel, agent }: A2aRunRecord): string | undefined {
  switch (cancel?.status) {
    case 'pending':
    case 'sent':
      return `${cancel.by.name} requested a stop. Waiting for ${agent.name}…`
    case 'unsupported':
      return `${agent.name}'s gateway doesn't support cancel. Stop following here or stop it at the gateway.`
    case 'not_cancelable':
      return 'It had already finished when the stop arrived.'
    case 'failed':
      return `Stop failed: ${cancel.error ?? 'no reason given'}`
    default:
      return undefined
  }
}

export function isInFlight(status: A2aRunRecord['delivery']): boolean {
  return status === 'pending' || status === 'sending'
}

/** An open task takes one message at a time. */
export function takesReplyNow({ replies, messages }: A2aRunRecord): boolean {
  return replies === 'conversation' || (replies === 'task' && !messages.some(({ status }) => isInFlight(status)))
}

export function replyPlaceholder(state: string, { agent, replies }: A2aRunRecord): string {
  if (state === 'waiting') return `Answer ${agent.name}`
  return replies === 'conversation' ? `Continue with ${agent.name}` : `Tell ${agent.name} more`
}
