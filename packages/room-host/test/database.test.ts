/*
 * Checks how a room stores and finds documents: the order of index keys, ids, live queries, pages
 * and text search. Some tests build a `Sqlite` in memory and call `Store`, `Transaction` or the
 * search functions on it directly. The others open a fixture room, write through `room.run` or a
 * mutation, and read back by a query or a watch. A watch gathers its results in `values`, so tests
 * tell a rerun by its length and take the latest from `value`. Each test opens its own room or
 * database, and the order of its writes decides what it expects.
 */
import { compareValues, type Value } from 'convex/values'
import { describe, expect, it } from 'vitest'
import type { TableSchema } from '../src/store/schema'
import { createSearchIndex, searchRows, updateSearchIndex } from '../src/store/search'
import { IN_MEMORY, Sqlite } from '../src/store/sqlite'
import { Store } from '../src/store/store'
import { Transaction } from '../src/transaction/transaction'
import { api } from './fixture/server'
import { openFixtureRoom } from './fixtureRoom'

/**
 * Convex holds bytes as an `ArrayBuffer`, not as a typed array, hence `.buffer`.
 */
const bytes = (...values: number[]) => Uint8Array.from(values).buffer
/**
 * Edge cases of the types that an index can hold: the lowest 64-bit integer, `-0` beside `0`,
 * strings with `\0` inside or at the end, and arrays and objects of which one begins like another.
 * Key encodings that cut a string at `\0` or dropped the sign of zero would make two of these meet
 * in one place.
 */
const RANKS: (Value | undefined)[] = [
  ...[undefined, null, -(2n ** 63n), -1n, 0n, 256n, -Infinity, -2.5, -1, -0, 0, 1e-9, 1, 256, Infinity, Number.NaN],
  ...[false, true, '', '\0', '\0a', '\x01', '\x03', '\x04', 'a', 'a\0', 'ab', 'ä', '\uffff', '😀'],
  ...[
    bytes(),
    bytes(0),
    bytes(0, 1),
    bytes(255),
    [],
    [null],
    [1],
    [1, 'a'],
    [[]],
    {},
    { a: 1 },
    { a: 1, b: 0 },
    { b: 0 },
  ],
]

it('a statement that SQLite refused fails no later call', () => {
  const sqlite = new Sqlite(IN_MEMORY)
  // Both calls send the same SQL text and differ in the bound limit alone, so the second shows
  // that the refused first one left nothing behind for that statement.
  const first = (limit: number) => sqlite.text('SELECT 7 LIMIT ?', limit)
  expect(() => first(1.5)).toThrow('datatype mismatch')
  sqlite.rollBack()
  expect(first(1)).toBe('7')
})

it('tells how far it is with what a changed schema asks of every document', () => {
  const sqlite = new Sqlite(IN_MEMORY)
  const table = { tableName: 'notes', documentType: { type: 'any' }, indexes: [], searchIndexes: [] } as const
  // Each call opens a new store on the one `sqlite`, so a later store meets the documents and the
  // schema that an earlier one left there.
  const open = (indexes: TableSchema['indexes']) => {
    const shares: number[] = []
    const tables = [{ ...table, indexes, searchIndexes: [] }]
    const store = new Store(sqlite, { tables, schemaValidation: true }, (share) => shares.push(share))
    return { store, shares }
  }
  const transaction = new Transaction(open([]).store, 1)
  for (let count = 0; count < 250; count++) transaction.insert('notes', { text: '' })
  expect(open([]).shares).toEqual([])
  // The new index has to take in all 250 documents, and a report comes at 0, 100 and 200 of them:
  // 0, 100 / 250 = 0.4 and 200 / 250 = 0.8. Reaching the end gives no report of its own.
  expect(open([{ indexDescriptor: 'by_text', fields: ['text'] }]).shares).toEqual([0, 0.4, 0.8])
})

describe('an index', () => {
  it('orders and bounds values of every type as the convex package does', async () => {
    const room = await openFixtureRoom()
    // `sort` moves `undefined` to the end without asking the comparator, while an index puts a
    // missing field first. So it is left out of the sorting and set in front by hand.
    const sorted = [undefined, ...RANKS.slice(1).sort(compareValues)]
    await room.run(async ({ db }) => {
      // Written in reverse, so that the order of insertion can't pass for the order of the index.
      for (const rank of RANKS.toReversed()) await db.insert('notes', { topic: 't', text: '', rank })
      // This topic begins with the other one. Its note must stay out of every range below, also
      // out of those that have no upper bound on `rank`.
      await db.insert('notes', { topic: 'tt', text: '', rank: 1 })
      for (const [at, rank] of sorted.entries()) {
        // With n values sorted, the one at `at` splits them: `lt` expects `at` notes, `eq` exactly
        // one, `gt` the remaining n - at - 1. As `eq` expects one note alone, no two ranks may
        // share a key, not even `-0` and `0`.
        const expected = {
          eq: sorted.slice(at, at + 1),
          gt: sorted.slice(at + 1),
          gte: sorted.slice(at),
          lt: sorted.slice(0, at),
          lte: sorted.slice(0, at + 1),
        }
        for (const bound of ['eq', 'gt', 'gte', 'lt', 'lte'] as const) {
          const notes = db.query('notes').withIndex('by_topic_rank', (q) => q.eq('topic', 't')[bound]('rank', rank))
          expect((await notes.collect()).map((note) => note.rank)).toEqual(expected[bound])
        }
      }
    })
  })

  it('follows patches, also of a nested field and while it is being read', async () => {
    const room = await openFixtureRoom()
    const seen = await room.run(async ({ db }) => {
      const add = (text: string, shelf: number) => db.insert('notes', { topic: 't', text, place: { shelf } })
      const [, second, third] = [await add('a', 1), await add('b', 2), await add('c', 3), await add('d', 4)]
      const texts: string[] = []
      for await (const note of db.query('notes').withIndex('by_shelf', (q) => q.gt('place.shelf', 0))) {
        // `push` returns the new length, so the patches below run once, after the first note was
        // read and while the loop still has the rest of the range ahead.
        if (texts.push(note.text) > 1) continue
        await db.patch(second, { place: { shelf: 9 } })
        await db.patch(third, { place: undefined })
      }
      return texts
    })
    // After `a` at shelf 1, `b` has moved to 9 and `c` has lost its shelf, which puts it below the
    // bound of 0. The loop goes on with `d` at 4 and then meets `b` at its new place, once.
    expect(seen).toEqual(['a', 'd', 'b'])
  })

  it('applies filters before the limit', async () => {
    const room = await openFixtureRoom()
    const notes = await room.run(async ({ db }) => {
      // Read from the newest, rank 300 is the hundredth note and 150 the next that matches. A
      // limit of 2 applied before the filter would see ranks 399 and 398 and return nothing.
      for (let rank = 0; rank < 400; rank++) await db.insert('notes', { topic: 't', text: '', rank })
      const newestFirst = db.query('notes').order('desc')
      return newestFirst
        .filter((q) => q.and(q.eq(q.mod(q.field('rank'), 150), 0), q.eq(q.field('place'), undefined)))
        .take(2)
    })
    expect(notes.map((note) => note.rank)).toEqual([300, 150])
  })
})

it('tells ids by their table, and refuses a mistyped one', async () => {
  const room = await openFixtureRoom()
  const id = await room.anonymous.mutation(api.notes.add, { topic: 't', text: '' })
  // Swaps the tenth character for another one that an id may contain, so the result has the right
  // length and alphabet and still has to be refused.
  const mistyped = `${id.slice(0, 9)}${id[9] === 'a' ? 'b' : 'a'}${id.slice(10)}`
  expect(id).toMatch(/^[a-z0-9]{31}$/)
  const normalized = await room.run(({ db }) => [
    db.normalizeId('notes', id),
    db.normalizeId('ticks', id),
    db.normalizeId('notes', mistyped),
  ])
  expect(normalized).toEqual([id, null, null])
})

describe('a live query', () => {
  it('runs again only when something that it consumed is written', async () => {
    const room = await openFixtureRoom()
    const add = (topic: string) => room.anonymous.mutation(api.notes.add, { topic, text: '' })
    // The three calls run one after the other, so the first id belongs to the oldest note. The
    // newest of the three needs no name.
    const [oldest, middle] = [await add('t'), await add('t'), await add('t')]
    const { values } = await room.anonymous.watch(api.notes.runsOfLatest, { topic: 't', count: 2 })

    await add('other')
    // The query reads the two newest notes of `t`. A note of another topic and a change to the
    // third newest both lie outside of what it read.
    await room.run(({ db }) => db.patch(oldest, { text: 'beyond the two' }))
    expect(values).toHaveLength(1)
    // Takes a note out of the two that were read, which is the second run. The note added next
    // enters at the front and causes the third.
    await room.run(({ db }) => db.patch(middle, { topic: 'moved away' }))
    await add('t')
    expect(values).toHaveLength(3)
  })

  it('is not shared between people once it reads who asks', async () => {
    const room = await openFixtureRoom()
    // All watches ask for the same function with the same empty arguments, so who asks is the one
    // thing that keeps their results apart.
    const watchAs = (name: string) => room.as({ name, email: `${name}@example.com` }).watch(api.notes.whoAmI, {})
    const watches = [await watchAs('Ada'), await watchAs('Bo'), await room.anonymous.watch(api.notes.whoAmI, {})]
    expect(watches.map((watch) => watch.value?.name)).toEqual(['Ada', 'Bo', undefined])
  })
})

describe('pages', () => {
  it.each(['asc', 'desc'] as const)('cover every document once, in %s order', async (order) => {
    const room = await openFixtureRoom()
    await room.anonymous.mutation(api.notes.addMany, { topic: 't', count: 250 })
    const read = (cursor: string | null) =>
      room.anonymous.query(api.notes.page, { topic: 't', order, paginationOpts: { cursor, numItems: 100 } })
    // Of 250 notes, the first two pages take 100 each and the third takes the last 50, which is
    // why `isDone` turns true there. Its cursor stays usable and leads to an empty page.
    const first = await read(null)
    const second = await read(first.continueCursor)
    const third = await read(second.continueCursor)

    const all = Array.from({ length: 250 }, (_, at) => String(order === 'asc' ? at : 249 - at))
    expect([...first.page, ...second.page, ...third.page]).toEqual(all)
    expect([second.isDone, third.isDone]).toEqual([false, true])
    expect((await read(third.continueCursor)).page).toEqual([])
  })

  it('keep their end while they are watched, but not for a new subscriber', async () => {
    const room = await openFixtureRoom()
    const args = { topic: 't', paginationOpts: { cursor: null, numItems: 2 } }
    await room.anonymous.mutation(api.notes.addMany, { topic: 't', count: 4 })
    // Starts on `3` and `2`. Its end stays behind `2`, so the note that is added next makes this
    // page grow to three, while a watch that begins later with equal arguments counts two notes
    // afresh.
    const early = await room.anonymous.watch(api.notes.page, args)
    await room.anonymous.mutation(api.notes.add, { topic: 't', text: 'new' })
    const late = await room.anonymous.watch(api.notes.page, args)

    expect(early.value.page).toEqual(['new', '3', '2'])
    expect(late.value.page).toEqual(['new', '3'])
    // The grown page offers a cursor at which it can be split. Here the split comes after `new`,
    // and the second half runs from there to the old end.
    const { splitCursor: cursor = null, continueCursor: endCursor } = early.value
    const half = await room.anonymous.query(api.notes.page, {
      ...args,
      paginationOpts: { cursor, endCursor, numItems: 1 },
    })
    // Two notes come back although `numItems` is 1: a given `endCursor` decides where the page
    // ends, not the count.
    expect(half.page).toEqual(['3', '2'])
    await expect(
      room.anonymous.query(api.notes.page, { topic: 'other', paginationOpts: { cursor, numItems: 2 } }),
    ).rejects.toThrow('InvalidCursor')
  })
})

it('searches by relevance, with the last word unfinished, and follows edits', async () => {
  const room = await openFixtureRoom()
  const add = (topic: string, text: string) => room.anonymous.mutation(api.notes.add, { topic, text })
  const search = (words: string) => room.anonymous.query(api.notes.search, { topic: 't', words })
  await add('t', 'Deploy the Büro bridge')
  const edited = await add('t', 'deploy later')
  await add('other', 'deploy the bridge')
  const watch = await room.anonymous.watch(api.notes.search, { topic: 't', words: 'deploy bri' })

  expect(watch.value).toEqual(['Deploy the Büro bridge', 'deploy later'])
  // Characters that mean something to a full-text query count as mere separators here, so neither
  // the open quote nor the bracket makes a syntax error.
  expect(await search('"büro" NEAR(* -')).toEqual(['Deploy the Büro bridge'])
  // `dep` isn't the last word, so it must match a whole word and finds nothing, and no text has a
  // word that begins with `nothing`. The second search contains no word at all.
  expect([await search('dep nothing'), await search('?!')]).toEqual([[], []])
  // A word of 32 characters is still found by its beginning, one of 33 is not.
  await add('t', `${'a'.repeat(32)} ${'b'.repeat(33)}`)
  expect([(await search('aaa')).length, (await search('bbb')).length]).toEqual([1, 0])
  await room.run(({ db }) => db.patch(edited, { text: 'never mind' }))
  expect(watch.value).toEqual(['Deploy the Büro bridge'])
  const runs = watch.values.length
  // The first text is in the right topic but has none of the words, the second has a word but the
  // wrong topic. Neither may cause a run of the watched search.
  const unrelated = await room.usageOf(() => Promise.all([add('t', 'release notes'), add('other', 'deploy')]))
  expect([unrelated.has('notes:search'), watch.values.length]).toEqual([false, runs])
  // `deploy` is a finished word in the watched search, so this longer one doesn't match. `bri` is
  // the unfinished one and finds `Bridge` below.
  await add('t', 'DEPLOYED')
  expect(watch.value).toEqual(['Deploy the Büro bridge'])
  await add('t', 'a Bridge')
  expect(watch.value).toEqual(['Deploy the Büro bridge', 'a Bridge'])
  await add('t', 'Büros')
  expect(await search('büro')).toEqual(['Deploy the Büro bridge', 'Büros'])
})

it('finds the same for a function that searches again, and what that has written since', async () => {
  const room = await openFixtureRoom()
  await room.run(async ({ db }) => {
    const add = (text: string, topic = 't') => db.insert('notes', { topic, text })
    const search = async () => {
      const hits = db.query('notes').withSearchIndex('by_text', (q) => q.search('text', 'deploy bri').eq('topic', 't'))
      return (await hits.collect()).map(({ text }) => text)
    }
    for (const text of ['release notes', 'deploy', 'bridges', 'now deploy the bridge', 'bridges']) await add(text)
    await add('deploy the bridge', 'other')
    // Four of the five notes in `t` match, as `release notes` has neither word. The two equal
    // `bridges` must also keep their order when the search is repeated.
    const found = await search()
    expect(found).toHaveLength(4)
    expect([await search(), await search()]).toEqual([found, found])
    // Matches the last word exactly and so ranks first. A ranking remembered from before this
    // write would miss it.
    await add('bri')
    expect([(await search())[0], (await search())[0]]).toEqual(['bri', 'bri'])
  })
})

it('finds the same again in a room that has written billions of documents', () => {
  const sqlite = new Sqlite(IN_MEMORY)
  const index = { number: 1, name: 'by_text', searchField: 'text', filterFields: [] }
  createSearchIndex(sqlite, index)
  // Row numbers on both sides of 2 ** 32. The word occurs `row % 5` times: three times for row 3,
  // not at all for 6,000,000,000 and once for 6,000,000,001, while row 7 gets another text. That
  // leaves two hits.
  const rows = [3, 7, 6_000_000_000, 6_000_000_001]
  for (const row of rows) {
    const text = row === 7 ? 'other' : 'tide '.repeat(row % 5)
    updateSearchIndex(sqlite, index, row, undefined, { _id: '', _creationTime: 0, text })
  }
  // The same map goes into all three searches, so the later ones run with whatever the first put
  // there and must still return equal rows.
  const rankings = new Map()
  const search = () => searchRows(sqlite, index, 'tide', [], rankings)
  const found = search()
  expect(found).toHaveLength(2)
  expect([search(), search()]).toEqual([found, found])
})
