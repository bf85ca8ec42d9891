import { isRecord, type RunMessageHow } from '@varlo/protocol'
import { hookContext, isFromSubagent } from '@varlo/protocol/claudeHooks'
import { hookUpdate } from '../adapters'
import type { RunInboxes } from '../runMessages/runInboxes'
import { askDriver, cancelHook } from '../terminals/approvals'
import type { BridgeTerminal } from '../terminals/terminal'
import { ACK_FIELD, hookDecision, unansweredHook } from './answers'

const DELIVERING_HOOKS: Record<string, RunMessageHow> = {
  PostToolUse: 'mid_task',
  PostToolUseFailure: 'mid_task',
  UserPromptSubmit: 'next_turn',
}

type HookNeeds = { inboxes: RunInboxes; asTerminal(request: Record<string, unknown>): BridgeTerminal | undefined }

/** Reports what the session does, and gives what its hook is to print. `signal` aborts when the hook has given up. */
export async function answerHook(needs: HookNeeds, request: Record<string, unknown>, signal: AbortSignal) {
  const terminal = needs.asTerminal(request)
  if (!terminal) return unansweredHook(request.event)
  const event = String(request.event)
  const payload = isRecord(request.payload) ? request.payload : {}
  const update = hookUpdate(event, payload)
  if (!update) return {}

  // Any new event means that the session has moved on.
  cancelHook(terminal)
  const inbox = isFromSubagent(payload) ? undefined : needs.inboxes.of(terminal)
  if (update.prompt?.kind === 'approval') {
    inbox?.setIdle(false)
    return hookDecision(await askDriver(terminal, update.prompt, signal))
  }
  terminal.report(update)
  inbox?.setIdle(update.state !== 'working')
  const how = DELIVERING_HOOKS[event]
  const handed = how && (await inbox?.takeForHook(how, signal))
  return handed ? { ...hookContext(event, handed.text), [ACK_FIELD]: handed.ack } : {}
}
