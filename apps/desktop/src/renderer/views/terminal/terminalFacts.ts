import { mayDriveBelowDrive } from '@varlo/backend/lib/machineRules'
import type { Wheel } from '../../components/control/wheelRules'
import type { LinkedMachine, MemberId, SharedTerminal } from '../../lib/room/records'

/** What a terminal is to the person who looks at it. */
export interface TerminalFacts {
  /** Its row of the machine list, once that is known. */
  machine: LinkedMachine | undefined
  isLive: boolean
  isOffline: boolean
  isDriver: boolean
  isStarter: boolean
  isKeyboardOn: boolean
  ownsMachine: boolean
}

export function terminalFacts(
  terminal: SharedTerminal | undefined,
  machines: LinkedMachine[] | undefined,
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

export function wheelOf(
  { access, driver, startedBy }: Pick<SharedTerminal, 'access' | 'driver' | 'startedBy'>,
  machine: LinkedMachine | undefined,
): Wheel {
  return {
    access,
    driverId: driver?.memberId,
    mayDriveBelowDrive: (memberId) => mayDriveBelowDrive(machine, startedBy, memberId),
  }
}
