import { mayDriveBelowDrive } from '@varlo/backend/lib/machineRules'
import type { Wheel } from '../../components/control/wheelRules'
import type { AgentThread, LinkedMachine, MemberId, Run } from '../../lib/room/records'
import { harnessLabel } from '../../lib/words/format'
import { isOnOfflineMachine, isStopPending, mineOn, offlineMachines } from '../../lib/work/work'

/** What a thread is to the person who looks at it. */
export interface ThreadFacts {
  run: Run
  thread: AgentThread
  /** Its row of the machine list, once that is known. */
  machine: LinkedMachine | undefined
  /** The agent's name. */
  harness: string
  /** For "Update Varlo Roda on…". */
  machineName: string
  wheel: Wheel
  isOffline: boolean
  isStopping: boolean
  /** It is open, and nobody is stopping it. */
  goesOn: boolean
  /** A message sent now would reach it. */
  isReachable: boolean
  /** Its control can change hands now. */
  canDrive: boolean
  isDriver: boolean
  isStarter: boolean
  ownsMachine: boolean
}

export function threadFacts(
  run: Run,
  thread: AgentThread,
  machines: LinkedMachine[] | undefined,
  viewer: { memberId: MemberId; isAdmin: boolean },
): ThreadFacts {
  const machine = machines?.find(({ machineId }) => machineId === run.machine?.machineId)
  const isOffline = isOnOfflineMachine(run, offlineMachines(machines))
  const isStopping = isStopPending(run)
  const goesOn = thread.open && !isStopping
  const driverId = thread.driver?.memberId
  return {
    run,
    thread,
    machine,
    harness: harnessLabel(run.harness),
    machineName: thread.machine?.name ?? 'this machine',
    wheel: {
      access: thread.access,
      driverId,
      mayDriveBelowDrive: (memberId) => mayDriveBelowDrive(machine, thread.startedBy, memberId),
    },
    isOffline,
    isStopping,
    goesOn,
    isReachable: goesOn && !isOffline && thread.takesMessages,
    canDrive: goesOn && !isOffline && thread.machine?.passesWheel === true,
    isDriver: driverId === viewer.memberId,
    isStarter: thread.startedBy.memberId === viewer.memberId,
    ownsMachine: machine?.belongsTo.kind === 'person' ? mineOn(machine, viewer.memberId) : viewer.isAdmin,
  }
}
