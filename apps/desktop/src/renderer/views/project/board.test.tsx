// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import type { Id } from '@varlo/backend/dataModel'
import { afterEach, expect, it } from 'vitest'
import { createNav, NavContext } from '../../lib/navigation/nav'
import type { Run, TaskRow } from '../../lib/room/records'
import { ANA, BEN, machineWith, runWith } from '../../lib/work/testing'
import { BoardSection, COLUMNS } from './BoardSection'
import { placeRuns, taskNote } from './cardRules'

/**
 * Spread into runWith, this puts a run on Laptop, the one machine in OFFLINE_IDS. Runs without it
 * are on Studio, which counts as online.
 */
const AWAY = { machine: machineWith({ name: 'Laptop' }) }
const OFFLINE_IDS = new Set([AWAY.machine.machineId])

afterEach(cleanup)

/**
 * The id comes from the first run, so tasks with different runs get different keys. Given fields
 * win over the open, working defaults.
 */
function taskWith(runs: Run[], fields: Partial<TaskRow> = {}): TaskRow {
  const taskId = `${runs[0]?.runId}` as Id<'tasks'>
  const open = { column: 'working', state: 'working', settled: false, private: false, createdAt: 0 } as const
  return { taskId, title: 'Task', owner: ANA, runs, ...open, ...fields }
}

/**
 * COLUMNS[1] is the Working column, and the nav goes nowhere because no test here follows a link.
 */
function showSection(tasks: TaskRow[], offlineIds: typeof OFFLINE_IDS | undefined) {
  render(
    <NavContext value={createNav(() => {})}>
      <BoardSection column={COLUMNS[1]} tasks={tasks} viewer={{ me: ANA.memberId, offlineIds }} />
    </NavContext>,
  )
}

// The cases pin the order of the rules in taskNote. Ana's waiting run on Laptop doesn't count
// beside one that Ben can answer, so that note is not for her. A waiting run on an offline machine
// still goes before a working one, and settled goes before failed.
it.each<[string, Run[], Partial<TaskRow>, boolean?]>([
  ['Closed', [runWith('waiting')], { closedAt: 1 }],
  ['Waiting on you and Ben', [runWith('waiting', { driver: BEN }), runWith('waiting'), runWith('waiting')], {}, true],
  ['Waiting on Ben', [runWith('waiting', AWAY), runWith('waiting', { driver: BEN })], {}, false],
  ['Waiting, Laptop offline', [runWith('waiting', AWAY), runWith('working')], {}],
  ['Settled', [runWith('failed')], { state: 'failed', settled: true }],
  ['Run failed', [runWith('failed')], { state: 'failed' }],
  ['All runs failed', [runWith('failed'), runWith('failed')], { state: 'failed' }],
])('a card notes "%s"', (text, runs, fields, isForYou) => {
  const note = taskNote({ ...taskWith(runs, fields), runs: placeRuns(runs, OFFLINE_IDS) }, ANA.memberId)
  expect(note).toMatchObject({ text, ...(isForYou !== undefined && { isForYou }) })
})

it('sets apart, uncounted, a task whose going runs are all on offline machines', () => {
  const away = taskWith([runWith('working', AWAY), runWith('done')], { title: 'Away' })
  const partly = taskWith([runWith('working', AWAY), runWith('failed'), runWith('working')], { title: 'Partly' })
  showSection([away, partly], OFFLINE_IDS)
  // The column counts 1, for Partly, whose second working run is on Studio. Away comes after the
  // divider, which has its own count.
  expect(screen.getByRole('region').textContent).toMatch(/Working1PartlyWorking .* on Studio.*Machine offline: 1Away/)
  // One mark in all: Away leaves it out, since the divider above has said it.
  expect(screen.getAllByText('Machine offline').map((mark) => mark.closest('button')?.textContent)).toEqual([
    expect.stringMatching(/^Partly/),
  ])
})

it('claims nothing of a going run before the machines are known', () => {
  // Undefined stands for machines that are still loading, unlike an empty set, which would mean
  // that none is offline.
  showSection([taskWith([runWith('working'), runWith('done')])], undefined)
  screen.getByRole('button', { name: /^Task\s?Checking machine status…/ })
  screen.getByTitle('Claude Code on Studio: Checking machine status…')
  // A finished run needs no machine check, so it shows its state at once.
  screen.getByTitle('Claude Code on Studio: Done')
})

it('folds stopped runs, but neither the kept one nor a single one', () => {
  const kept = runWith('stopped')
  // Of three stopped runs one is kept, which leaves two to fold. The other task has a single one,
  // which stays a chip.
  const many = taskWith([kept, runWith('stopped'), runWith('stopped')], { keptRunId: kept.runId })
  showSection([many, taskWith([runWith('stopped')])], OFFLINE_IDS)
  expect(screen.getByTitle('2 stopped runs').textContent).toBe('+2 stopped')
  screen.getByTitle('Claude Code on Studio: Stopped, kept')
  screen.getByTitle('Claude Code on Studio: Stopped')
})
