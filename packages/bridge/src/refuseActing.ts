import type { ActingMessage, MomentaryMessage } from '@varlo/protocol'
import type { Outbox, Outgoing } from './link/outbox'

const NOT_KEPT =
  "This machine can't save what it has done, so it starts and types nothing. Its disk may be full: free some space there, then try again."
/** Stands in the room's list of what was done in a Space, after "not done". */
export const TOO_LATE = 'it reached the machine too late'

type Refusable = ActingMessage | MomentaryMessage

/**
 * For whatever starts or types something. Without a reason: a crash would forget that it was done, and the next bridge do
 * it again.
 */
export function refuseActing(outbox: Pick<Outbox, 'emit'>, message: Refusable, reason = NOT_KEPT): void {
  void outbox.emit(refusalOf(message, reason))
}

function refusalOf(message: Refusable, reason: string): Outgoing {
  switch (message.type) {
    case 'start_terminal':
    case 'share_vud_tab':
      return { type: 'terminal_start_failed', terminalId: message.terminalId, reason }
    case 'start_thread':
      return { type: 'thread_start_failed', runId: message.runId, reason }
    case 'share_space':
      return { type: 'space_share_failed', spaceId: message.spaceId, reason }
    case 'space_action': {
      const { spaceId, actionId } = message
      return { type: 'space_action_result', spaceId, actionId, ok: false, error: reason }
    }
    case 'send_thread_message': {
      const { threadRef, messageId } = message
      return { type: 'thread_message_result', threadRef, messageId, status: 'failed', error: reason }
    }
    case 'input':
      return rejected(message.terminalId, message.from.memberId, reason)
    case 'interrupt_thread':
      return rejected(message.threadRef, message.from.memberId, reason)
    case 'answer_question':
      // The room shows the question again for this one.
      return rejected(message.threadRef, message.from.memberId, 'answer_failed')
    case 'answer_prompt': {
      const { source, from, promptId, requestId } = message
      if (source.kind === 'terminal') return rejected(source.terminalId, from.memberId, reason)
      const { threadRef } = source
      if (!requestId) return rejected(threadRef, from.memberId, reason)
      return { type: 'thread_approval_result', threadRef, promptId, requestId, status: 'unavailable' }
    }
  }
}

function rejected(terminalId: string, memberId: string, reason: string): Outgoing {
  return { type: 'input_rejected', terminalId, memberId, reason }
}
