import { type ActorRef, clampTerminalSize, type Received } from '@varlo/protocol'
import type { Bridge } from '../bridge'
import { allowedAccess, mayDrive } from '../machineRules'
import { answerApproval } from './approvals'
import type { BridgeTerminal } from './terminal'

type DriverMessage = Received<'input' | 'resize_terminal' | 'answer_prompt'>
type TerminalMessage = DriverMessage | Received<'driver_changed' | 'change_access' | 'stop_terminal'>

/** Does what the room asks of a running terminal, as far as this computer allows it. */
export async function controlTerminal(bridge: Bridge, terminalId: string, message: TerminalMessage): Promise<void> {
  const terminal = bridge.terminals.find(terminalId)
  const reject = ({ memberId }: ActorRef, reason: string, id = terminalId) =>
    bridge.outbox.emit({ type: 'input_rejected', terminalId: id, memberId, reason })
  if (!terminal?.isShared) return message.type === 'input' ? reject(message.from, 'terminal_not_shared') : undefined

  switch (message.type) {
    case 'stop_terminal':
      return bridge.terminals.end(terminal)
    case 'change_access':
      terminal.access = allowedAccess(message.access, bridge.machine)
      if (terminal.access === message.access) return
      return bridge.outbox.emit({ type: 'terminal_access', terminalId: terminal.id, access: terminal.access })
    case 'driver_changed':
      if (message.driver && !mayDrive(bridge.machine, terminal, message.driver)) {
        return reject(message.driver, 'driver_change_rejected', terminal.id)
      }
      terminal.driver = message.driver
      return
    default: {
      const reason = message.from.memberId === terminal.driver?.memberId ? drive(terminal, message) : 'not_driver'
      if (reason) return reject(message.from, reason, terminal.id)
    }
  }
}

/** Gives the reason when it could not be done. */
function drive(terminal: BridgeTerminal, message: DriverMessage): string | undefined {
  if (message.type === 'answer_prompt') return answerApproval(terminal, message)
  if (message.type === 'input') terminal.type(message.data)
  const size = message.type === 'resize_terminal' && clampTerminalSize(message)
  if (size) terminal.process.resize(size.cols, size.rows)
  return undefined
}
