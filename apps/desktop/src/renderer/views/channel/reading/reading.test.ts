import { describe, expect, it } from 'vitest'
import type { MemberId, Message } from '../../../lib/room/records'
import { newReadMemory, type ReadView, readThrough } from './readThrough'
import { sendReadMark } from './sendReadMark'
import { mergeThreadPages } from './threadPages'
import { firstUnreadReply, unreadMark } from './unreadMark'

const rows = (seqs: number[], hidden: number[] = []) =>
  seqs.map((seq) => ({ messageId: `m${seq}`, seq, isShown: !hidden.includes(seq) }))

/** Read up to 10, with 11, 12, 15 and 16 on screen. The numbers between are replies or the room's own lines. */
function view(changes: Partial<ReadView> = {}, main: Partial<ReadView['main']> = {}): ReadView {
  const whole = { rows: rows([11, 12, 15, 16]), complete: true, reachesRead: true, ...main }
  return { readSeq: 10, main: whole, threads: [], threadsComplete: true, ...changes }
}

const threads = [{ parentId: 'm3', firstNewSeq: 13, lastReplySeq: 14 }]

describe('the read point', () => {
  it.each<[string, ReadView, number | undefined]>([
    ['passes all that is on screen', view(), 16],
    ['stops before a message that was never shown', view({}, { rows: rows([11, 12, 15, 16], [15]) }), 12],
    ['stops before the first new reply of a closed thread', view({ threads }), 12],
    ['stops at a gap while the threads are not all listed', view({ threadsComplete: false }), 12],
    ['stays while the list does not reach back to it', view({ readSeq: 5 }, { reachesRead: false }), undefined],
    ['stops at a reply out of sight', view({ threads, replies: { parentId: 'm3', rows: rows([13, 14], [14]) } }), 13],
    [
      'passes an open thread that is all shown',
      view({ threads, replies: { parentId: 'm3', rows: rows([13, 14]) } }),
      16,
    ],
    [
      'does not pass newer messages that are not loaded',
      view({ replies: { parentId: 'm3', rows: rows([30]) } }, { complete: false }),
      16,
    ],
  ])('%s', (_name, given, seq) => {
    expect(readThrough(newReadMemory(), given).upTo?.seq).toBe(seq)
  })

  it('moves over what was seen earlier once the gap before it is filled', () => {
    const memory = newReadMemory()
    const replies = { parentId: 'm3', rows: rows([13, 14]) }
    const first = readThrough(memory, view({ threads, replies }, { rows: rows([11, 12, 15, 16], [11]) }))
    expect(first).toEqual({ upTo: undefined, seen: ['m13', 'm14'] })
    const later = readThrough(memory, view({ threads }, { rows: rows([11, 12, 15, 16], [12, 15, 16]) }))
    expect(later.upTo?.seq).toBe(16)
  })
})

describe('a read mark', () => {
  const mark = (seq: number) => ({ messageId: `m${seq}`, seq })
  const take = () => Promise.resolve()
  const refuse = () => Promise.reject(new Error('No'))

  it('goes once, and again only after a failure', async () => {
    const memory = newReadMemory()
    const send = (seq: number, answer = take) => sendReadMark(memory, mark(seq), answer, () => false)
    expect(await Promise.all([send(25, refuse), send(20)])).toEqual(['failed', 'skipped'])
    expect([await send(25), await send(25)]).toEqual(['sent', 'skipped'])
  })

  it('goes through the message before one that is gone, even while that one is still on screen', async () => {
    const memory = newReadMemory()
    readThrough(memory, view())
    expect(await sendReadMark(memory, mark(16), refuse, () => true)).toBe('gone')
    expect(readThrough(memory, view()).upTo).toEqual(mark(15))
  })
})

describe('the "New" line', () => {
  const ME = 'me' as MemberId
  const by = (memberId: string, seq?: number, asRun?: object) =>
    ({ messageId: `m${seq}`, seq, author: { memberId }, asRun }) as Message

  it.each([
    [
      "stands before the first unread message, never a line of the room's",
      [by('ben', 9), by('ben'), by('ben', 12)],
      { before: 'm12' },
    ],
    ['waits while the read point lies above the loaded messages', [by('ben', 12)], { above: true }],
    ["is left out before the reader's own message", [by('ben', 9), by(ME, 11), by('ben', 12)], {}],
    ['stands before the post of a run that the reader drives', [by('ben', 9), by(ME, 11, {})], { before: 'm11' }],
  ])('%s', (_name, messages, expected) => {
    expect(unreadMark(messages, 10, ME, false)).toEqual(expected)
  })

  it("skips the reader's own replies in a thread", () => {
    expect(firstUnreadReply([by('ben', 9), by(ME, 11), by('ben', 12)], 10, ME)).toBe('m12')
  })
})

describe('pages of unread threads', () => {
  const page = (ids: string, continueCursor: string, isDone = false) => ({
    page: [...ids].map((messageId) => ({ message: { messageId } })),
    continueCursor,
    isDone,
  })

  it.each([
    [
      'are joined, each thread once',
      [page('ab', 'x'), page('bc', 'y', true)],
      'abc',
      { complete: true, cursors: ['x'] },
    ],
    ['end at one that is still loading', [page('ab', 'x'), undefined], 'ab', { complete: false, cursors: ['x'] }],
    ['offer the next', [page('a', 'x'), page('b', 'y')], 'ab', { complete: false, cursors: ['x'], next: 'y' }],
    [
      'are dropped when they no longer follow',
      [page('c', 'z'), page('b', 'y')],
      'c',
      { complete: false, cursors: [], next: 'z' },
    ],
  ])('%s', (_name, pages, ids, expected) => {
    const { threads: joined, ...rest } = mergeThreadPages(['x'], pages)
    expect([joined.map(({ message }) => message.messageId).join(''), rest]).toEqual([ids, expected])
  })
})
