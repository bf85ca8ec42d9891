import { isBelowDrive, mayDriveBelowDrive } from '@varlo/backend/lib/machineRules'
import type { Machine, MemberId, SharedTerminal } from '../../lib/records'

/** What a terminal is to the person who looks at it. */
export interface TerminalFacts {
  /** Its row of the machine list, once that is known. */
  machine: Machine | undefined
  isLive: boolean
  isOffline: boolean
  isDriver: boolean
  isStarter: boolean
  isKeyboardOn: boolean
  ownsMachine: boolean
}

export function terminalFacts(
  terminal: SharedTerminal | undefined,
  machines: Machine[] | undefined,
  viewer: { memberId: MemberId; isAdmin: boolean },
): TerminalFacts {
  const machine = machines?.find(({ machineId }) => machineId === terminal?.machine?.machineId)
  const isLive = terminal?.status === 'starting' || terminal?.status === 'live'
  const isOffline = machine?.online === false
  const isDriver = terminal?.driver?.memberId === viewer.memberId
  const owner = machine?.belongsTo
  return {
    machine,
    isLive,
    isOffline,
    isDriver,
    isStarter: terminal?.startedBy.memberId === viewer.memberId,
    isKeyboardOn: isDriver && isLive && !isOffline,
    ownsMachine: owner?.kind === 'person' ? owner.member.memberId === viewer.memberId : viewer.isAdmin,
  }
}

type Wheel = Pick<SharedTerminal, 'access' | 'startedBy'>

/** How a member who is not in control can come by it. At "Ask for control" even the starter asks. */
export function wayToWheel(wheel: Wheel, machine: Machine | undefined, memberId: MemberId): 'take' | 'ask' | undefined {
  if (wheel.access === 'drive') return 'ask'
  return mayHoldWheel(wheel, machine, memberId) ? 'take' : undefined
}

export function mayHoldWheel({ access, startedBy }: Wheel, machine: Machine | undefined, memberId: MemberId): boolean {
  return !isBelowDrive(access) || mayDriveBelowDrive(machine, startedBy, memberId)
}
