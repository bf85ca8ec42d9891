import { expect, it } from 'vitest'
import type { ShownThreadItem as Item } from '../../lib/room/records'
import { checkpointLine, diffLines, requestOutcome, threadBlocks, took, workLine } from './blocks'

const items = (...fields: Partial<Item>[]): Item[] =>
  fields.map((one, order) => ({ itemId: `i${order}`, order, kind: 'tool', ...one }))

it('steps that follow one another are one block, in whatever order they come', () => {
  const blocks = threadBlocks(items({}, { kind: 'reasoning' }, { kind: 'message' }, { kind: 'file_change' }).reverse())
  expect(blocks.map(({ key, kind }) => `${kind} ${key}`)).toEqual(['work i0', 'message i2', 'work i3'])
})

it.each<[Partial<Item>[], string]>([
  [[{ failed: true }, { title: 'git status', status: 'running' }, {}], 'Working: running git status'],
  [[{ kind: 'reasoning', streaming: true }], 'Working: thinking'],
  [
    [
      { kind: 'reasoning', at: 0 },
      { kind: 'reasoning', at: 999 },
    ],
    'Worked, thought it through',
  ],
  [
    [{ tool: 'command', at: 0, failed: true }, { kind: 'reasoning' }, { tool: 'command', at: 40_000 }],
    'Worked 40s, ran 2 commands, 1 failed',
  ],
  [
    [{ kind: 'file_change', title: 'a' }, { kind: 'file_change', title: 'a' }, { tool: 'web' }, { tool: 'subagent' }],
    'Worked, edited 1 file, searched 1 time, used 1 tool',
  ],
])('%j reads "%s"', (fields, line) => {
  expect(workLine(items(...fields))).toBe(line)
})

it('words times, checkpoints, outcomes and the lines of a diff', () => {
  expect([59_499, 59_500, 3_570_000].map(took)).toEqual(['59s', '1m', '1h 0m'])
  expect(items({}, { files: [{ path: 'a', additions: 3, deletions: 0 }] }).map(checkpointLine)).toEqual([
    'Changed no files',
    'Changed 1 file (+3 −0)',
  ])
  const outcomes = [undefined, 'decline', 'declined', 'expired', 'constructor'].map((outcome) => ({ outcome }))
  expect(items(...outcomes).map(requestOutcome)).toEqual([undefined, 'Denied', 'Declined', 'Cancelled', 'Constructor'])
  expect(diffLines('+++ b/a\n@@ -1 +1 @@\n-a\n+b\n').map(({ kind }) => kind)).toEqual([
    'file',
    'hunk',
    'del',
    'add',
    'same',
  ])
})
