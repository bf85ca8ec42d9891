import type { RunSource } from '@varlo/protocol'
import type { BridgeTerminal } from '../terminals/terminal'
import type { Terminals } from '../terminals/terminals'
import { RunInbox } from './runInbox'
import type { InboxNeeds } from './terminalClaims'

/** A terminal's inbox is made when it is first needed, and goes with the terminal. */
export class RunInboxes {
  private readonly inboxes = new WeakMap<BridgeTerminal, RunInbox>()

  constructor(private readonly needs: InboxNeeds & { terminals: Terminals }) {}

  of(terminal: BridgeTerminal): RunInbox {
    const inbox = this.inboxes.get(terminal) ?? new RunInbox(this.needs, terminal)
    this.inboxes.set(terminal, inbox)
    return inbox
  }

  /** The notice carries no text: messages stay in the room until the run can take them. */
  runMessagesWaiting(source: RunSource): void {
    const terminal = source.kind === 'terminal' ? this.needs.terminals.find(source.terminalId) : undefined
    if (terminal?.isShared) this.of(terminal).messagesWaiting()
  }

  runMessagesChanged(terminalId: string): void {
    const terminal = this.needs.terminals.find(terminalId)
    if (terminal?.isShared) this.of(terminal).messagesChanged()
  }
}
