import type { Id } from '@varlo/backend/dataModel'
import type { Machine, Run } from '../room/records'

// Records in states that a room takes minutes to reach, such as a machine gone offline.

export const ANA = person('Ana')
export const BEN = person('Ben')
export const STUDIO = machineWith({ name: 'Studio' })

let runCount = 0

export function person(name: string): NonNullable<Run['driver']> {
  return { memberId: name.toLowerCase() as Id<'members'>, name, kind: 'person' }
}

/** Ana's own, online and wide open, unless said. */
export function machineWith(fields: Partial<Machine> & { name: string }): Machine {
  return {
    machineId: fields.name as Id<'machines'>,
    belongsTo: { kind: 'person', member: ANA },
    online: true,
    mostOpenAccess: 'open',
    mostPermissiveMode: 'full-access',
    slots: 2,
    slotsInUse: 0,
    liveTerminals: 0,
    longestProfileMs: 0,
    sharingStopped: false,
    tools: [],
    ...fields,
  }
}

/** Claude Code on Studio with Ana in control, unless said. */
export function runWith(state: Run['state'], fields: Partial<Run> = {}): Run {
  const runId = `run${++runCount}` as Id<'runs'>
  return {
    runId,
    harness: 'claude-code',
    state,
    startedAt: 0,
    stateChangedAt: 0,
    machine: STUDIO,
    driver: ANA,
    ...fields,
  }
}
