/*
 * Fills a room with months of history by writing rows straight into the database. One message is
 * posted for real in each channel, and its row, mark and text serve as patterns; an existing run
 * with its task and terminal serves for the runs. Copies get new times, numbers and links to each
 * other, spread evenly over the period. Work goes in batches, each of which reads its patterns and
 * the channel's counters afresh.
 */
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { openRoom, TestMember } from '@varlo/backend/testing'
import { timeFields } from '../packages/backend/convex/model/messages/searchTimes'

const DAY_MS = 24 * 60 * 60_000
const AT_ONCE = 2000
const WORDS = 'the tide table is ready for review so we ship maps and charts to every pilot on call today'.split(' ')

/** What a team of 15 writes in nine months. */
export const NINE_MONTHS = { days: 270, messages: 228_000, runs: 16_700 }

interface Seeds {
  writer: TestMember
  channelIds: Id<'channels'>[]
  /** Has ended, and has a task. */
  runId: Id<'runs'>
}

/**
 * Ages a room in a minute or two: copies of one real message and one real run, with the rows beside them, go to the days
 * of `growth`, which end today.
 */
export async function growRoom(
  room: Awaited<ReturnType<typeof openRoom>>,
  { writer, channelIds, runId }: Seeds,
  growth: typeof NINE_MONTHS,
): Promise<void> {
  const start = room.now() - growth.days * DAY_MS
  // The index is always below the count, so times run from the start up to just before now.
  // Message 114,000 of 228,000 falls 135 days after the start.
  const timeOf = (index: number, count: number) => start + Math.floor((index / count) * growth.days * DAY_MS)
  const inTurns = async (count: number, add: (from: number, to: number) => Promise<void>) => {
    // The end of each range is left out: 4,500 rows go as 0 to 2,000, 2,000 to 4,000 and 4,000 to
    // 4,500.
    for (let from = 0; from < count; from += AT_ONCE) await add(from, Math.min(from + AT_ONCE, count))
  }
  for (const channelId of channelIds) {
    const messageId = await writer.mutation(api.messages.post, { channelId, body: 'An old word' })
    // Rounded down, so a remainder is dropped: seven channels get 32,571 each, 227,997 in all.
    const count = Math.floor(growth.messages / channelIds.length)
    await inTurns(count, (from, to) =>
      room.run(async ({ db }) => {
        const head = await only(db.query('channelHeads').withIndex('by_channel', (q) => q.eq('channelId', channelId)))
        // The database gives each row its own id and creation time, so the pattern's are taken off
        // before it is inserted again.
        const { _id: _m, _creationTime: _mt, ...message } = present(await db.get(messageId))
        const { seq: seedSeq } = message
        const {
          _id: _k,
          _creationTime: _kt,
          ...mark
        } = await only(
          db.query('messageMarks').withIndex('by_channel_seq', (q) => q.eq('channelId', channelId).eq('seq', seedSeq)),
        )
        const {
          _id: _x,
          _creationTime: _xt,
          ...words
        } = await only(db.query('messageTexts').withIndex('by_message', (q) => q.eq('messageId', messageId)))
        // Numbering goes on from where the head stands, which is the real message at first and the
        // previous batch after that.
        let { seq, posted: number = 0 } = head
        for (let index = from; index < to; index++) {
          const postedAt = timeOf(index, count)
          const text = textOf(index)
          seq++
          number++
          const copy = await db.insert('messages', { ...message, seq, postedAt, body: text })
          await db.insert('messageMarks', { ...mark, seq, postedAt, number })
          // Later fields win over the pattern's, so the text row points to the new message and its
          // time fields fit the new time.
          await db.insert('messageTexts', { ...words, messageId: copy, postedAt, ...timeFields(postedAt), text })
        }
        // The head has to match the rows just added; the next batch would otherwise use the same
        // numbers again.
        await db.patch(head._id, { seq, lastSeq: seq, posted: number, lastAt: room.now() })
      }),
    )
  }
  await inTurns(growth.runs, (from, to) =>
    room.run(async ({ db }) => {
      // The links are split off, so that no copied run points to the pattern's task or terminal.
      const { _id: _r, _creationTime: _rt, taskId, terminalId, ...run } = present(await db.get(runId))
      const { _id: _a, _creationTime: _at, ...task } = present(taskId && (await db.get(taskId)))
      const { _id: _t, _creationTime: _tt, ...terminal } = present(terminalId && (await db.get(terminalId)))
      for (let index = from; index < to; index++) {
        const at = timeOf(index, growth.runs)
        // A run lasts 1 ms and its task closes 1 ms later, which keeps start, end and closing in
        // order.
        const times = { startedAt: at, endedAt: at + 1 }
        const copy = await db.insert('tasks', { ...task, createdAt: at, workChangedAt: at, closedAt: at + 2 })
        const runCopy = await db.insert('runs', { ...run, ...times, taskId: copy, stateChangedAt: at, settledAt: at })
        // Run and terminal point to each other, so the run is inserted first and gets its
        // terminal's id by the patch below. `forgetAt` is cleared, so the pattern's value isn't
        // carried over.
        const terminalCopy = await db.insert('terminals', {
          ...terminal,
          ...times,
          runId: runCopy,
          forgetAt: undefined,
        })
        await db.patch(runCopy, { terminalId: terminalCopy })
      }
    }),
  )
}

/** Common words for everyone, and for one message in 700 a rare one. */
function textOf(index: number): string {
  // The same index always gives the same text. For index 1 the places 0 to 3 pick words 7, 8, 11
  // and 16: "so we and on".
  const common = Array.from({ length: 12 }, (_, place) => WORDS[(index * 7 + place * place) % WORDS.length])
  return [...common, `item${index}`, ...(index % 700 === 0 ? ['lighthouse'] : [])].join(' ')
}

async function only<Row>(query: { first(): Promise<Row | null> }): Promise<Row> {
  return present(await query.first())
}

function present<Value>(value: Value | null | undefined): Value {
  // Just null and undefined are refused; 0 or an empty text would pass. Throwing here stops the
  // copying before a row is made from a missing pattern.
  if (value === null || value === undefined) throw new Error('A row to copy is missing.')
  return value
}
