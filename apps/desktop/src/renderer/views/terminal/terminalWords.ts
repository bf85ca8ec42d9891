import { personDriving } from '@varlo/backend/lib/machineRules'
import { isLastState } from '@varlo/protocol/runStates'
import type { Run, SharedTerminal } from '../../lib/room/records'
import { failText } from '../../lib/states'
import { ACCESS_META, harnessLabel } from '../../lib/words/format'
import type { TerminalFacts } from './terminalFacts'

const IN_VUD = { run: 'In Vud', tab: 'Vud tab' }

interface Keyboard {
  keyboardOn: boolean
  isStalled?: boolean
  live: boolean
  offline: boolean
  driverName?: string
}

export function keyboardText(screen: Keyboard) {
  if (screen.keyboardOn) return screen.isStalled ? "Keyboard paused: your keys aren't arriving" : 'Keyboard on'
  if (!screen.live) return 'Keyboard off: ended'
  if (screen.offline) return 'Keyboard off: machine offline'
  return screen.driverName ? `Keyboard off: ${screen.driverName} is in control` : 'Keyboard off'
}

/** "Claude Code on Studio". */
export function whereText({ tool, machine, inVud, size }: SharedTerminal): string {
  const where = inVud ? IN_VUD[inVud] : harnessLabel(tool)
  return `${where}${machine ? ` on ${machine.name}` : ''}${inVud ? `, ${size.cols} × ${size.rows}` : ''}`
}

/** Tells a starter why their own run is in someone else's hands. */
export function personDrivesText({ access }: SharedTerminal, facts: TerminalFacts): string | undefined {
  const { machine, isStarter, isDriver, ownsMachine } = facts
  const person = personDriving(machine)
  if (!machine || !person || ownsMachine || !isStarter || isDriver) return undefined
  const limit = ACCESS_META[machine.mostOpenAccess].label
  const left = access === 'watch' ? 'watch it' : 'suggest commands in it'
  return `${machine.name} is set to ${limit}, so ${person.name} is in control of every terminal there, yours included. Your run keeps going, and you can ${left}.`
}

export function howItEnded({ status }: SharedTerminal, run: Run | null | undefined) {
  if (status === 'failed') return 'didnt_start'
  return run && isLastState(run.state) ? run.state : 'ended'
}

export function endedText(terminal: SharedTerminal, { machine, isOffline }: TerminalFacts): string {
  const ending = terminal.status === 'failed' ? startFailureText(terminal) : endText(terminal)
  return isOffline ? `${ending} ${machine?.name} is offline.` : ending
}

function startFailureText({ failReason }: SharedTerminal): string {
  const reason = failText(failReason)
  return reason ? `Failed to start: ${reason}` : 'Failed to start.'
}

function endText(terminal: SharedTerminal): string {
  return terminal.machine ? `Terminal ended (${whereText(terminal)}).` : 'Terminal ended.'
}
