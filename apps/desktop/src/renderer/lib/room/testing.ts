import { ANA, BEN, runWith } from '../work/testing'
import type { InboxRow, Run } from './records'

// Inbox rows for the tests of rules, with ids that can be read.

export { ANA, BEN }

export function aRun(state: Run['state'], fields: object = {}): Run {
  return runWith(state, { runId: 'run', terminalId: 'terminal', ...fields } as Partial<Run>)
}

export function asking(action: string, fields: object = {}, text = `Claude Code wants to run ${action}`): Run {
  return aRun('waiting', { prompt: { kind: 'approval', text, action, promptId: action }, mayAnswer: true, ...fields })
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
