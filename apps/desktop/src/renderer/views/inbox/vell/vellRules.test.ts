import { expect, it } from 'vitest'
import type { Message, WholeRun } from '../../../lib/room/records'
import { a2aTrouble, lastOwnBefore, readableUpTo, repeatsStatus, unanswered } from './vellRules'

const by = (memberId: string, body: string, fields: object = {}) =>
  ({ author: { memberId }, body, attachments: [], mentionedRuns: [], ...fields }) as unknown as Message
const ASKED = by('me', 'Fix it')
const REPLY = by('vell', 'Shall I?')
const ROOM_LINE = by('me', '', { system: { kind: 'run' } })

it.each([
  ['a line of the room', ROOM_LINE, true],
  ['a deleted reply', by('vell', 'No', { deletedAt: 1 }), true],
  ['an empty reply that names only its own run', by('vell', ' ', { mentionedRuns: ['r'], a2a: { runId: 'r' } }), true],
  ['started work', by('vell', '', { mentionedRuns: ['r'] }), false],
  ['words', REPLY, false],
])('after %s a message still waits: %s', (_what, next, waits) => {
  expect(unanswered([ASKED, next], 'me')).toBe(waits ? ASKED : undefined)
})

it("the room's warning shows unless the waiting message's own line says the same", () => {
  const warning = by('vell', '', { postedAt: 2, system: { kind: 'run', tone: 'warn', runId: 'r' } })
  const sent = (postedAt: number, runId: string) => by('me', 'Fix it', { postedAt, a2aRuns: [runId] })
  const waiting = [sent(1, 'r'), sent(3, 'r'), sent(1, 'other'), undefined]
  expect(waiting.map((message) => repeatsStatus(warning, message))).toEqual([true, false, false, false])
})

it('only the first reply offers the last live words before it as a task', () => {
  const messages = [ASKED, by('me', 'Oops', { deletedAt: 1 }), ROOM_LINE, REPLY, REPLY]
  expect([3, 4].map((position) => lastOwnBefore(messages, position, 'me'))).toEqual(['Fix it', undefined])
})

it('marks read only when every unread message is shown, and never up to a line of the room', () => {
  const shown = [REPLY, REPLY, ROOM_LINE].map((message, index) => ({ ...message, seq: index + 5 }))
  expect(readableUpTo(shown, { readSeq: 4, unread: 3 })?.seq).toBe(6)
  expect(readableUpTo(shown, { readSeq: 3, unread: 4 })).toBeUndefined()
  expect(readableUpTo(shown, { readSeq: 6, unread: 1 })).toBeUndefined()
})

it.each([
  [{ status: 'failed', error: 'Too long.' }, 'failed', "Atlas didn't take this message: Too long."],
  [{ status: 'unconfirmed' }, 'failed', "This may not have reached Atlas. It wasn't sent again."],
  [{ status: 'sent' }, 'failed', 'Atlas reported that the task failed.'],
  [{ status: 'pending' }, 'unknown', "Couldn't reach Atlas. Couldn't read agent card."],
  [{ status: 'sent' }, 'working', undefined],
])('a message that is %j in a %s run says: %s', (last, state, text) => {
  const run = { state, a2a: { messages: [last] } } as WholeRun
  expect(a2aTrouble('Atlas', run, { status: 'failed' })).toBe(text)
})
