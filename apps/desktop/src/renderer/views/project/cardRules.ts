/*
 * Holds the rules for what a card says about its task, free of any drawing. placeRuns has to come
 * first: it marks each run as being checked, as away or as neither, and taskNote and foldedRuns
 * take runs marked in this way. The note then comes from a fixed order of tests in which the first
 * match wins.
 */
import type { Id } from '@varlo/backend/dataModel'
import { isFinished } from '@varlo/protocol/runStates'
import type { Run, TaskRow } from '../../lib/room/records'
import { failedNote, waitingNames } from '../../lib/states'
import { isClosedInZozu, isOnOfflineMachine, isStopPending } from '../../lib/work/work'

export const CHECKING = 'Checking machine status…'

/** A run with what is known of its machine. A finished one shows as reported, so it is neither. */
export interface PlacedRun extends Run {
  isChecking: boolean
  isAway: boolean
}

export type NotedTask = Pick<TaskRow, 'closedAt' | 'settled' | 'state'> & { runs: PlacedRun[] }

export type Note = { text: string; icon?: 'check' | 'x'; isForYou?: boolean } | { working: PlacedRun }

export function placeRuns(runs: readonly Run[], offlineIds: ReadonlySet<Id<'machines'>> | undefined): PlacedRun[] {
  return runs.map((run) => {
    const isGoing = !isFinished(run)
    // The two flags are never both true: one needs the offline set to be absent, the other needs
    // it present. A run without a machine has nothing to check.
    return {
      ...run,
      isChecking: isGoing && !offlineIds && run.machine !== undefined,
      isAway: isGoing && offlineIds !== undefined && isOnOfflineMachine(run, offlineIds),
    }
  })
}

/** The one thing that a card says about its task: the first that applies. */
export function taskNote({ closedAt, settled, state, runs }: NotedTask, me: string): Note | undefined {
  if (closedAt !== undefined) return { icon: 'check', text: 'Closed' }
  // Comes before settled and failed, so a question that someone can answer is never hidden by
  // them.
  const waiting = waitingNote(runs, me)
  if (waiting) return waiting
  if (settled) return { icon: 'check', text: 'Settled' }
  // failureText may find nothing to say, and then the later rules still get their turn.
  const failure = state === 'failed' && failureText(runs)
  if (failure) return { icon: 'x', text: failure }
  const working = runs.find((run) => run.state === 'working' && isReachable(run))
  if (working) return { working }
  return runs.some((run) => run.isChecking) ? { text: CHECKING } : undefined
}

/** Two or more runs that were simply stopped fold into one chip. */
export function foldedRuns(runs: readonly PlacedRun[], keptRunId: Id<'runs'> | undefined): PlacedRun[] {
  const stopped = runs.filter((run) => run.state === 'stopped' && !isClosedInZozu(run) && run.runId !== keptRunId)
  // With one kept among three stopped runs, two fold; with one kept among two, none do.
  return stopped.length > 1 ? stopped : []
}

function waitingNote(runs: PlacedRun[], me: string): Note | undefined {
  const waiting = runs.filter((run) => run.state === 'waiting' && !isStopPending(run))
  const answerable = waiting.filter(isReachable)
  const drivers = answerable.flatMap((run) => run.driver ?? [])
  if (drivers.length > 0) {
    // The set names a driver of several waiting runs once.
    const names = new Set(drivers.map(({ memberId, name }) => (memberId === me ? 'you' : name)))
    return { text: `Waiting on ${waitingNames([...names])}`, isForYou: drivers.some(({ memberId }) => memberId === me) }
  }
  // An offline machine is mentioned only when no waiting run can be answered now.
  const away = answerable.length === 0 && waiting.find((run) => run.isAway)
  return away ? { text: `Waiting, ${away.machine?.name} offline` } : undefined
}

function failureText(runs: PlacedRun[]): string | undefined {
  if (runs.length === 0 || runs.some((run) => run.state !== 'failed')) return failedNote(runs)
  return runs.length === 1 ? 'Run failed' : 'All runs failed'
}

function isReachable(run: PlacedRun): boolean {
  return !isStopPending(run) && !run.isChecking && !run.isAway
}
