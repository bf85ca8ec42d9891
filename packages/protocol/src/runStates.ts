import type { ReportedRunState } from './records'

/** What a run's state says of the work in it. */
const WORK_IN = {
  working: 'goes_on',
  waiting: 'goes_on',
  /** Nobody reports it, or the one who did was lost. */
  unknown: 'out_of_sight',
  done: 'over',
  failed: 'over',
  stopped: 'over',
} as const satisfies Record<ReportedRunState, 'goes_on' | 'out_of_sight' | 'over'>

export type LastRunState = {
  [State in ReportedRunState]: (typeof WORK_IN)[State] extends 'over' ? State : never
}[ReportedRunState]

export function isAtWork(state: ReportedRunState): boolean {
  return WORK_IN[state] === 'goes_on'
}

export function isLastState(state: ReportedRunState): state is LastRunState {
  return WORK_IN[state] === 'over'
}

/** Its turn is over. The run itself may still be there, idle. One that the room lost track of ends as `unknown`. */
export function isFinished({ state, endedAt }: { state: ReportedRunState; endedAt?: number }): boolean {
  return endedAt !== undefined || isLastState(state)
}
