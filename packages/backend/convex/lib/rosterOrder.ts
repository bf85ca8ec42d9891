import type { ReportedRunState } from '@varlo/protocol'

type RosterState = ReportedRunState | 'idle'

const PLACE: Record<RosterState, number> = {
  waiting: 1,
  failed: 2,
  working: 3,
  unknown: 4,
  done: 5,
  stopped: 6,
  idle: 7,
}

export function inRosterOrder<Entry extends { state: RosterState }>(entries: Entry[]): Entry[] {
  return entries.toSorted((one, other) => PLACE[one.state] - PLACE[other.state])
}
