/*
 * Feeds raw T3 Code items through the reader and the conversion together, then checks how finished
 * items are split by count and size for sending.
 */
import { expect, it } from 'vitest'
import { batches, newestThatFit } from '../../threads/itemSizes'
import { readItem, readProjection } from './records'
import { newThreadContext, shownItems } from './t3thread'

/**
 * One entry for each lookup the rows need: two run statuses that can hide an item, an open and a
 * declined request, and a checkpoint that closes turn 3.
 */
const context = newThreadContext(
  readProjection({
    runs: [
      { id: 'undone', status: 'rolled_back' },
      { id: 'dropped', status: 'cancelled' },
    ],
    runtimeRequests: [
      { id: 'open', status: 'pending' },
      { id: 'no', status: 'resolved', decision: 'decline' },
    ],
    checkpoints: [{ id: 'c', appRunOrdinal: 3 }],
  }),
)

// Each row gives the raw fields and the item expected from them; undefined means that the room
// shows nothing. The failed command's output has 4005 characters, of which the last 4000 stay, so
// "start" is lost.
it.each<[string, object, object | undefined]>([
  ['of a type it does not know', { type: 'hologram' }, undefined],
  ['of a turn that was rolled back', { type: 'reasoning', runId: 'undone' }, undefined],
  ['that was queued and cancelled', { type: 'user_message', inputIntent: 'queued_turn', runId: 'dropped' }, undefined],
  [
    'with wrongly typed fields',
    { type: 'reasoning', text: 4, streaming: 'yes', startedAt: 'soon' },
    { kind: 'reasoning', text: '' },
  ],
  [
    'with links to its files',
    { type: 'user_message', text: 'x'.repeat(20_000), attachments: [{ type: 'image', url: 'secret' }] },
    {
      kind: 'message',
      role: 'user',
      text: 'x'.repeat(16_000),
      cut: true,
      attachments: [{ name: 'attachment', kind: 'image' }],
    },
  ],
  [
    'of a command that failed',
    { type: 'command_execution', input: ['ls'], output: `start${'y'.repeat(4000)}`, exitCode: 3 },
    {
      kind: 'tool',
      tool: 'command',
      title: '["ls"]',
      input: '["ls"]',
      output: 'y'.repeat(4000),
      exitCode: 3,
      failed: true,
      cut: true,
    },
  ],
  [
    'of a search',
    { type: 'file_search', pattern: 'a', results: [{ fileName: 'b', line: 2 }, { fileName: 'c' }] },
    { kind: 'tool', tool: 'search', title: 'Search for a', output: 'b:2\nc' },
  ],
  [
    'of a pending approval',
    { type: 'approval_request', requestId: 'open', requestKind: 'file-read' },
    { kind: 'request', request: 'approval', text: 'The agent asks to file read.' },
  ],
  [
    'of a denied one',
    { type: 'approval_request', requestId: 'no', prompt: 'rm x' },
    { kind: 'request', request: 'approval', text: 'rm x', input: 'rm x', outcome: 'decline' },
  ],
  [
    'of a checkpoint',
    { type: 'checkpoint', checkpointId: 'c', files: [{ path: 'a', additions: 1 }] },
    { kind: 'checkpoint', turn: 3, files: [{ path: 'a', additions: 1, deletions: 0 }] },
  ],
  ['of an error', { type: 'error' }, { kind: 'notice', tone: 'error', text: 'The agent stopped with an error.' }],
])('an item %s', (_what, fields, expected) => {
  // An item that the reader rejects fails the test here, so it can't pass for one that was hidden.
  const item = readItem({ id: 'i', ordinal: 1, ...fields }) ?? expect.unreachable()
  // A strict comparison also fails on keys that are present but undefined, so it checks that the
  // conversion leaves them out.
  expect(shownItems([item], context)).toStrictEqual(expected ? [{ itemId: 'i', order: 1, ...expected }] : [])
})

it('items leave in messages that the room can take', () => {
  const sized = (...lengths: number[]) =>
    lengths.map((length, order) => ({ itemId: `${order}`, order, kind: 'notice' as const, text: 'x'.repeat(length) }))
  // A single item stays even at 3,000,000 characters, as there must be something to send.
  expect(newestThatFit(sized(3e6))).toMatchObject({ items: [{ order: 0 }], left: false })
  // The newest is kept first. The second text of 1,500,000 no longer fits, and the small oldest
  // one isn't taken in its place.
  expect(newestThatFit(sized(1, 1.5e6, 1.5e6))).toMatchObject({ items: [{ order: 2 }], left: true })
  expect(batches(sized(...Array(120).fill(1))).map(({ length }) => length)).toEqual([50, 50, 20])
  // The text of 1e6 shares a batch with neither neighbour, while 5e5 and 1 go together.
  expect(batches(sized(1, 1e6, 5e5, 1)).map(({ length }) => length)).toEqual([1, 1, 2])
})
