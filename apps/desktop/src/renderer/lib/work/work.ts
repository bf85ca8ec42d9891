import type { OwnedMachine } from '@varlo/backend/lib/machineRules'
import type { ReportedRunState } from '@varlo/protocol'
import { isFinished } from '@varlo/protocol/runStates'
import type { Run } from '../room/records'

// What every work surface derives from the room's records. Each rule names only the fields that it reads.

interface MachineStatus<Id> {
  machineId: Id
  online: boolean
  lastSeenAt?: number
  cloud?: { state: string }
}

export function isStopPending(run: { state: string; stopConfirmation?: string }): boolean {
  return run.stopConfirmation === 'pending'
}

/** Closed in the room, without its machine confirming that it ended. */
export function isClosedInZozu(run: { state: string; stopConfirmation?: string }): boolean {
  return run.state === 'stopped' && run.stopConfirmation === 'unverified'
}

/** The terminal that a preview may read. The room refuses a private run's. */
export function previewTerminal<Id>(run: { terminalId?: Id; private?: boolean } | null | undefined): Id | undefined {
  return run?.private ? undefined : run?.terminalId
}

export function hasReadableThread(run: { threadRef?: string; private?: boolean }): boolean {
  return run.threadRef !== undefined && !run.private
}

/** A cloud machine that isn't running isn't offline: starting a run there wakes it. */
export function offlineMachines<Id>(machines: readonly MachineStatus<Id>[] | null | undefined): Set<Id> {
  const offline = machines?.filter(({ online, cloud }) => !online && (!cloud || cloud.state === 'running'))
  return new Set(offline?.map(({ machineId }) => machineId))
}

export function lastSeen<Id>(machines: readonly MachineStatus<Id>[] | null | undefined): Map<Id, number> {
  return new Map(
    machines?.flatMap(({ machineId, lastSeenAt }) => (lastSeenAt === undefined ? [] : [[machineId, lastSeenAt]])),
  )
}

/** A task with a kept run is done, whatever its other runs are doing. */
export function boardColumn<Column extends string>(task: { closedAt?: number; column: Column }): Column | 'done' {
  return task.closedAt === undefined ? task.column : 'done'
}

export function isOnOfflineMachine<Id>(run: { machine?: { machineId: Id } }, offlineIds: ReadonlySet<Id>): boolean {
  return run.machine !== undefined && offlineIds.has(run.machine.machineId)
}

/** Some run goes on, and every one that does is on an offline machine. */
export function isAllOffline<Id>(
  runs: readonly { state: ReportedRunState; machine?: { machineId: Id } }[],
  offlineIds: ReadonlySet<Id>,
): boolean {
  const going = runs.filter((run) => !isFinished(run))
  return going.length > 0 && going.every((run) => isOnOfflineMachine(run, offlineIds))
}

/** A personal machine of this member. */
export function mineOn({ belongsTo }: OwnedMachine, memberId: string): boolean {
  return belongsTo.kind === 'person' && belongsTo.member.memberId === memberId
}

/** The agent that a run went to, else the one that drives it. */
export function agentOf(run: Pick<Run, 'driver' | 'given' | 'a2a'> | undefined): Run['driver'] {
  return (run?.given ?? run?.a2a)?.agent ?? (run?.driver?.kind === 'agent' ? run.driver : undefined)
}
