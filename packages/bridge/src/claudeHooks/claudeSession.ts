import type { Prompt, RunMessageHow } from '@varlo/protocol'
import { hookContext, isFromSubagent } from '@varlo/protocol/claudeHooks'
import { hookUpdate, programStatus, type RunUpdate } from '../adapters'
import type { RunInbox } from '../runMessages/runInbox'
import type { StatusRecord } from '../terminals/programSignals'
import type { BridgeTerminal } from '../terminals/terminal'
import { ACK_FIELD, hookDecision } from './answers'

const DELIVERING_HOOKS: Record<string, RunMessageHow> = {
  PostToolUse: 'mid_task',
  PostToolUseFailure: 'mid_task',
  UserPromptSubmit: 'next_turn',
}
const RESULT_HOOKS = ['PostToolUse', 'PostToolUseFailure']
const BOUNDARY_HOOKS = ['UserPromptSubmit', 'Stop', 'StopFailure', 'SessionStart', 'SessionEnd']
// A dialog opens just before its hook calls, and the room should hear of it once, as something that it can answer.
const HOOK_GRACE_MS = 750

type Payload = Record<string, unknown>
type Dialog = { text: string; update: RunUpdate; grace: NodeJS.Timeout | undefined }

/**
 * What one Claude Code does, from its hooks and from the status that it tells its terminal. The room sees a waiting
 * approval before an open dialog, and that before the turn's state.
 */
export class ClaudeSession {
  private turn: RunUpdate = { state: 'unknown' }
  private isInTurn = false
  /** From an Escape until the session does something again. */
  private isInterrupted = false
  private dialog: Dialog | undefined

  constructor(
    private readonly terminal: BridgeTerminal,
    private readonly inbox: RunInbox,
  ) {}

  async hook(event: string, payload: Payload, signal: AbortSignal): Promise<object> {
    const hadApproval = this.terminal.approvals.isWaiting
    this.withdrawPassed(event, payload)
    const update = hookUpdate(event, payload)
    // A result that was on its way when Escape was pressed must not open the turn again.
    if (!update || (this.isInterrupted && RESULT_HOOKS.includes(event))) {
      if (hadApproval) this.show()
      return {}
    }

    const inbox = isFromSubagent(payload) ? undefined : this.inbox
    this.isInterrupted = false
    this.isInTurn = update.state === 'working' || event === 'PermissionRequest'
    inbox?.setIdle(!this.isInTurn)
    if (update.prompt?.kind === 'approval') return this.approve(update.prompt, payload, signal)
    if (event === 'PermissionRequest' && this.dialog) this.replaceDialog({ ...this.dialog, update, grace: undefined })
    else this.turn = update
    this.show()
    const how = DELIVERING_HOOKS[event]
    const handed = how && (await inbox?.takeForHook(how, signal))
    return handed ? { ...hookContext(event, handed.text), [ACK_FIELD]: handed.ack } : {}
  }

  /** No hook tells of Escape, of a dialog, or of an answer given in the terminal. */
  statusChanged(record: StatusRecord): void {
    this.isInterrupted &&= record.state === 'idle'
    const endsTurn = record.state === 'idle' && this.isInTurn
    if (record.state === 'blocked') this.dialogOpened(record)
    else if (this.dialog || endsTurn) this.movedOn(endsTurn)
  }

  private movedOn(endsTurn: boolean): void {
    this.replaceDialog(undefined)
    this.terminal.approvals.withdraw()
    if (endsTurn) {
      this.turn = { state: 'done' }
      this.isInTurn = false
      this.isInterrupted = true
      this.inbox.setIdle(true)
    } else if (this.isInTurn) this.turn = { state: 'working' }
    this.show()
  }

  /** Tool calls and subagents run side by side, so most hooks say nothing about an approval that waits. */
  private withdrawPassed(event: string, payload: Payload): void {
    const { approvals } = this.terminal
    if (RESULT_HOOKS.includes(event)) approvals.withdraw(({ call }) => call === callOf(payload))
    const isBoundary = BOUNDARY_HOOKS.includes(event) && payload.source !== 'compact' && !isFromSubagent(payload)
    if (isBoundary) approvals.withdraw()
  }

  private async approve(prompt: Prompt, payload: Payload, signal: AbortSignal): Promise<object> {
    const outcome = await this.terminal.approvals.ask({ prompt, call: callOf(payload) }, signal)
    // No decision: whatever was answered in the terminal, or still will be, holds.
    if (outcome === 'withdrawn') return {}
    if (this.isInTurn) this.turn = { state: outcome === 'allow' ? 'working' : 'unknown' }
    if (outcome !== 'cancelled' && this.dialog) this.replaceDialog({ ...this.dialog, grace: this.showLater() })
    this.show()
    return hookDecision(outcome === 'allow' ? 'allow' : 'deny')
  }

  private dialogOpened(record: StatusRecord): void {
    const [before, text] = [this.dialog?.text, record.msg ?? '']
    if (text === before) return
    // The next dialog comes once the one before it is answered.
    this.terminal.approvals.withdraw(({ prompt }) => Boolean(prompt.action && before?.endsWith(`: ${prompt.action}`)))
    const update = programStatus({ ...record, msg: asSentence(text) }, { answerable: false })
    this.replaceDialog({ text, update, grace: this.showLater() })
  }

  private replaceDialog(dialog: Dialog | undefined): void {
    clearTimeout(this.dialog?.grace)
    this.dialog = dialog
  }

  private showLater(): NodeJS.Timeout {
    return setTimeout(() => {
      if (this.dialog) this.dialog.grace = undefined
      this.show()
    }, HOOK_GRACE_MS).unref()
  }

  private show(): void {
    if (this.terminal.approvals.isWaiting) return
    this.terminal.report(this.dialog && !this.dialog.grace ? this.dialog.update : this.turn)
  }
}

/** A permission request carries no id of its call, so a call is known by who makes it and what it does. */
function callOf({ agent_id, tool_name, tool_input }: Payload): string {
  return JSON.stringify([agent_id, tool_name, tool_input])
}

function asSentence(text: string): string {
  return text && text.charAt(0).toUpperCase() + text.slice(1) + (/[.?!]$/.test(text) ? '' : '.')
}
