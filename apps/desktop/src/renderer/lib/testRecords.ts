import type { InboxRow, MemberId, Run } from './records'

// Small records for the tests of rules, with ids that can be read.

export const ANA = { memberId: 'ana' as MemberId, name: 'Ana', kind: 'person' } as const
export const BEN = { memberId: 'ben' as MemberId, name: 'Ben', kind: 'person' } as const

/** Ana's Claude Code on the machine "studio". */
export function aRun(state: Run['state'], fields: object = {}): Run {
  const where = { machine: { machineId: 'studio', name: 'studio' }, terminalId: 'terminal' }
  const times = { startedAt: 0, stateChangedAt: 0 }
  return { runId: 'run', harness: 'claude-code', driver: ANA, state, ...where, ...times, ...fields } as Run
}

export function asking(action: string, fields: object = {}, text = `Claude Code wants to run ${action}`): Run {
  return aRun('waiting', { prompt: { kind: 'approval', text, action, promptId: action }, ...fields })
}

/** Ana's task, in the state of its first run. */
export function aRow(runs: Run[], fields: object = {}): InboxRow {
  const facts = {
    taskId: 'task' as InboxRow['taskId'],
    title: 'Fares',
    unfiled: false,
    private: false,
    changedAt: 0,
    owner: ANA,
  }
  return { ...facts, state: runs[0]?.state ?? 'not_started', waitingOn: [], runs, ...fields } as InboxRow
}
