import { expect, it } from 'vitest'
import type { CallRecord, Message } from '../../../lib/room/records'
import { eventWords } from '../../call/history/callHistory'
import { type Reach, withCalls } from './callRows'
import { timelineRows } from './timeline'

const EVENING = new Date(2026, 2, 4, 23).getTime()
const at = (minute: number) => EVENING + minute * 60_000

const said = (minute: number) =>
  ({ messageId: `said at ${minute}`, postedAt: at(minute), author: { memberId: 'ana' } }) as Message

function call(from: number, until?: number, rest: object = {}): CallRecord {
  const ana = { memberId: 'ana', name: 'Ana' }
  const times = { startedAt: at(from), endedAt: until && at(until) }
  return {
    callId: `call ${from}`,
    ...times,
    startedBy: ana,
    everyone: [ana],
    proposals: [],
    hasTranscript: false,
    ...rest,
  } as unknown as CallRecord
}

function lines(messages: Message[], calls: CallRecord[], reach: Reach = { toStart: true, toNow: true }): string[] {
  return withCalls(timelineRows(messages, undefined), calls, reach).map((row) => {
    const words =
      'message' in row
        ? [row.id, row.continued && '(continued)']
        : Object.values(eventWords(row.call, row.kind, row.more))
    return [row.startsDay && '|', ...words, row.actionsOf && '+ tasks'].filter(Boolean).join(' ')
  })
}

it.each<[string, Parameters<typeof lines>, string[]]>([
  [
    'quiet calls of a day share a line',
    [[], [call(20, 32), call(10, 15), call(0, 5)]],
    ['| Ana started 3 calls lasting 5 min, 5 min, 12 min'],
  ],
  [
    'a call parts the messages around it, and a message the two ends of a call',
    [[said(0), said(1), said(3)], [call(2, 9)]],
    ['| said at 0', 'said at 1 (continued)', 'Ana started a call', 'said at 3', 'Call ended after 7 min with Ana'],
  ],
  [
    'midnight parts them too',
    [[], [call(10, 69.5)]],
    ['| Ana started a call', '| Call ended after 1 h 0 min with Ana'],
  ],
  [
    'messages keep their order where the clock was set back',
    [[said(9), said(2), said(3)], [call(4, 12)]],
    ['| Ana started a call', 'said at 9', 'said at 2', 'said at 3 (continued)', 'Call ended after 8 min with Ana'],
  ],
  [
    'tasks stand under the notes',
    [[said(6), said(7)], [call(0, 5, { hasTranscript: true, notesMessageId: 'said at 6' })]],
    ['| Ana started a call lasting 5 min', 'said at 6 + tasks', 'said at 7'],
  ],
  [
    'and under the end while those are not loaded',
    [[], [call(10, 15), call(0, 5, { hasTranscript: true, notesMessageId: 'said at 6' })]],
    ['| Ana started a call lasting 5 min + tasks', 'Ana started a call lasting 5 min'],
  ],
  [
    'calls beyond the loaded stretch wait',
    [[said(10)], [call(20), call(0, 5)], { toStart: false, toNow: false }],
    ['| said at 10'],
  ],
])('%s', (_rule, given, expected) => {
  expect(lines(...given)).toEqual(expected)
})
