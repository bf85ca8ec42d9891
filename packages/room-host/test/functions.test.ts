/*
 * Runs the fixture's functions in a test room and checks what callers may rely on: failed
 * mutations leave nothing, refusals reach the client, and scheduled functions, crons and stored
 * files keep to the room's time. `room.advance` moves that time, so hours and weeks pass without
 * waiting. A caller's side goes through `room.anonymous` or `room.as`, while `room.run` looks
 * straight into the database to see what was really kept. The tests of `SteadyClock` and
 * `nextCronTime` need no room and feed them made-up times.
 */
import { createHash, createHmac } from 'node:crypto'
import { makeFunctionReference } from 'convex/server'
import { ConvexError } from 'convex/values'
import { describe, expect, it, vi } from 'vitest'
import { SteadyClock } from '../src/clock'
import { type CronSchedule, nextCronTime } from '../src/engine/cronTimes'
import { api } from './fixture/server'
import { ADA, openFixtureRoom, tickLabels } from './fixtureRoom'

const HOUR_MS = 60 * 60_000

// Other threads count for the processor's time, so that it may have passed before the clock's.
vi.stubGlobal('keepProcessorBusy', (ms: number) => {
  const start = process.cpuUsage()
  const end = performance.now() + ms
  // Goes on until both clocks have reached `ms`. `cpuUsage` counts in microseconds, hence the
  // factor of 1000. Hashing a megabyte per round is the work that uses the time up.
  while (process.cpuUsage(start).user < ms * 1000 || performance.now() < end)
    createHash('sha256').update(new Uint8Array(1e6)).digest()
})

// Each row names a fault for `faults:provoke` and what the refusal must be: a part of its message,
// or the class of the error.
describe('a mutation that fails keeps nothing, and spoils nothing for those committed with it', () => {
  it.each([
    ['refusal', ConvexError],
    ['stragglers', 'Early.'],
    ['waiting', 'can never get'],
    ['timer', "can't use setTimeout"],
    ['fetch', "can't use fetch"],
    ['schema', '`place.shelf` must be of type number'],
    ['largeDocument', 'document is too large'],
    ['halfStored', 'half a character'],
    ['halfAnswered', 'half a character'],
    ['longArray', 'too many elements'],
    ['manyRanges', 'Too many index ranges'],
    ['twoPages', 'Too many paginated queries'],
    ['largeResult', 'result is too large'],
    ['slow', 'timed out'],
  ])('%s', async (fault, expected) => {
    const { anonymous, run } = await openFixtureRoom()
    const add = (text: string) => anonymous.mutation(api.notes.add, { topic: 't', text })
    const failing = () => expect(anonymous.mutation(api.faults.provoke, { fault })).rejects.toThrow(expected)
    // The three calls leave in this order without waiting for each other, so the failing one sits
    // between two that must succeed. The notes found afterwards are these two, with nothing that
    // the fault wrote.
    await Promise.all([add('before'), failing(), add('after')])
    expect((await run(({ db }) => db.query('notes').collect())).map((note) => note.text)).toEqual(['before', 'after'])
  })
})

// `constructor` and `toString` are names that every JavaScript object inherits. A lookup that
// doesn't check for own properties would find them and let the call through.
describe('a client is refused', () => {
  it.each([
    ['an internal function', 'work:tick', { label: 'a' }, 'Could not find public function'],
    ['what is no function', 'notes:constructor', {}, 'Could not find public function'],
    ['a query called as a mutation', 'notes:whoAmI', {}, 'its kind is query'],
    ['a missing argument', 'notes:add', { topic: 't' }, '`text` is missing'],
    ['an unknown argument', 'notes:add', { topic: 't', text: '', toString: 1 }, '`toString` is not a known field'],
  ])('%s', async (_what, name, args, expected) => {
    const { anonymous } = await openFixtureRoom()
    // A reference made from a bare name lets the test call what the typed `api` wouldn't allow,
    // such as a query as a mutation.
    await expect(anonymous.mutation(makeFunctionReference<'mutation'>(name), args)).rejects.toThrow(expected)
  })
})

it('rolls a failed nested mutation back alone', async () => {
  const room = await openFixtureRoom()
  // The outer mutation catches the refusal of `bad` and goes on, so its own writes and those of
  // the other two nested calls are committed.
  const outcomes = await room.anonymous.mutation(api.work.tickNested, { labels: ['a', 'bad', 'b'] })
  expect(outcomes).toEqual([null, 'conflict', null])
  expect(await tickLabels(room)).toEqual(['a', 'b'])
})

it('hashes and signs inside a mutation', async () => {
  const { anonymous } = await openFixtureRoom()
  const signature = await anonymous.mutation(api.work.sign, { key: 'key', text: 'text' })
  // What is signed is the 32 bytes of the SHA-256 digest, not the text. Node's own crypto works
  // out the value to compare with.
  const expected = createHmac('sha256', 'key').update(createHash('sha256').update('text').digest())
  expect(Buffer.from(signature)).toEqual(expected.digest())
})

it('keeps actions that run at once apart, and passes refusals through them', async () => {
  const room = await openFixtureRoom()
  // The person's name is also the label unless another is given, so an action that picked up
  // another one's caller or arguments would return the wrong name.
  const tick = (name: string, label = name) => room.as({ ...ADA, name }).action(api.work.tickByAction, { label })
  expect(await Promise.all([tick('Ada'), tick('Bo'), tick('Cy')])).toEqual(['Ada', 'Bo', 'Cy'])
  // The nested refusal must arrive with its `data` intact, not as a plain failure of the action.
  await expect(tick('Ada', 'bad')).rejects.toMatchObject({ data: { code: 'conflict' } })
})

it('routes the site to HTTP actions, which know a session token from any other bearer', async () => {
  const room = await openFixtureRoom()
  const post = (bearer: string) =>
    room.fetch('/echo/a?b', { method: 'POST', body: 'hello', headers: { authorization: `Bearer ${bearer}` } })
  const token = await room.signIn(ADA)
  expect(await (await post(token)).json()).toEqual({ url: `${room.siteUrl}/echo/a?b`, text: 'hello', name: 'Ada' })
  // A bearer that is no session token isn't turned away: the HTTP action still runs, but without
  // an identity.
  expect(await (await post('vra_key')).json()).not.toHaveProperty('name')
  // After 31 days the same token has run out and counts as any other bearer. The plain GET below
  // finds no route, as this path is served for POST.
  await room.advance(31 * 24 * HOUR_MS)
  expect(await (await post(token)).json()).not.toHaveProperty('name')
  expect((await room.fetch('/echo/a')).status).toBe(404)
})

describe('the clock', () => {
  const MINUTE_MS = 60_000
  const YEAR_MS = 365 * 24 * HOUR_MS

  function startClock(lastTime: number) {
    // `wall` is the time of day, which somebody can set, and `up` is the time since the start,
    // which moves only by what really passes. Comparing the two is how a jump can be told from
    // time that went by.
    let [wall, up] = [YEAR_MS, 0]
    const clock = new SteadyClock(
      () => wall,
      () => up,
    )
    clock.goOnFrom(lastTime)
    return {
      clock,
      /** Lets time pass, and looks as often as a room does. `jump` is what somebody sets the clock by first. */
      pass(ms: number, jump = 0) {
        wall += jump
        for (let passed = 0; passed < ms; passed += 5000) {
          wall += 5000
          up += 5000
          clock.now()
        }
        return clock.now() - YEAR_MS
      },
    }
  }

  // Real time adds up to 30, 90, 210 and 810 seconds. The first jump is taken back after 30
  // seconds and leaves no trace. The second lasts for two minutes, so the clock takes on the extra
  // year and deletions stop. Once the year is gone again for ten minutes, the clock is back at 810
  // seconds and deletions may go on.
  it('pays no heed to a jump of some seconds, follows a lasting one in a minute, and has deletions wait', () => {
    const { clock, pass } = startClock(YEAR_MS)
    expect(pass(30_000, YEAR_MS)).toBe(30_000)
    expect([pass(MINUTE_MS, -YEAR_MS), clock.mayDelete()]).toEqual([90_000, true])
    expect([pass(2 * MINUTE_MS, YEAR_MS), clock.mayDelete()]).toEqual([YEAR_MS + 210_000, false])
    expect([pass(10 * MINUTE_MS, -YEAR_MS), clock.mayDelete()]).toEqual([810_000, true])
  })

  it('takes a sleep as it is, however long', () => {
    const { clock, pass } = startClock(YEAR_MS)
    // Both clocks move on by the same 14 days, so there is no difference between them that could
    // count as a jump.
    const asleep = 14 * 24 * HOUR_MS
    expect([pass(asleep), clock.mayDelete()]).toEqual([asleep, true])
  })

  // `lastTime` is relative to the wall clock. Data a month old lets the clock start at the wall's
  // time but holds deletions back at first. Data an hour ahead makes it start at that later time,
  // so that it doesn't run backwards. After 11 minutes both cases agree with the wall clock.
  it.each([
    ['a month after it was closed', -30 * 24 * HOUR_MS, 0, false],
    ['with its clock behind its data', HOUR_MS, HOUR_MS, true],
  ])('starts %s', (_when, lastTime, expected, mayDelete) => {
    const { clock, pass } = startClock(YEAR_MS + lastTime)
    expect([clock.now() - YEAR_MS, clock.mayDelete()]).toEqual([expected, mayDelete])
    expect([pass(11 * MINUTE_MS), clock.mayDelete()]).toEqual([11 * MINUTE_MS, true])
  })
})

describe('the scheduler', () => {
  it('runs each function at its time, but none that was cancelled', async () => {
    const room = await openFixtureRoom()
    // Swallows one logged error, the one that the `bad` job causes. Further errors would still be
    // printed.
    const logged = vi.spyOn(console, 'error').mockImplementationOnce(() => {})
    const start = room.now()
    await room.run(async ({ scheduler }) => {
      await scheduler.runAfter(3000, api.computer.tickWithNode, { path: 'from/node' })
      await scheduler.runAfter(1000, api.work.tick, { label: 'first' })
      await scheduler.runAfter(1500, api.work.tick, { label: 'bad' })
      await scheduler.cancel(await scheduler.runAfter(2000, api.work.tick, { label: 'cancelled' }))
    })
    // One millisecond before the first job is due.
    await room.advance(999)
    expect(await tickLabels(room)).toEqual([])
    await room.advance(HOUR_MS)

    // The room was moved on by an hour in one go, yet each tick carries its own due time.
    expect(await room.run(({ db }) => db.query('ticks').collect())).toMatchObject([
      { label: 'first', at: start + 1000 },
      { label: 'node 1', at: start + 3000 },
    ])
    const jobs = () => room.run(({ db }) => db.system.query('_scheduled_functions').collect())
    // Listed in the order of scheduling, not of running: the Node action comes first although it
    // ran last.
    expect((await jobs()).map((job) => job.state.kind)).toEqual(['success', 'success', 'failed', 'canceled'])
    expect(logged).toHaveBeenCalledWith(expect.stringContaining('work:tick failed'))
    // The records of finished jobs are kept for a while and are gone after eight days.
    await room.advance(8 * 24 * HOUR_MS)
    expect(await jobs()).toEqual([])
  })

  it('runs a cron again and again', async () => {
    const room = await openFixtureRoom()
    await room.advance(2500 * HOUR_MS)
    expect(await tickLabels(room)).toEqual(['cron', 'cron'])
  })

  it('runs a cron on time after a clock that was far ahead is set right', async () => {
    const room = await openFixtureRoom()
    const start = room.now()
    await room.advance(3000 * HOUR_MS)
    await room.advance(-3000 * HOUR_MS)
    await room.advance(1500 * HOUR_MS)
    const times = (await room.run(({ db }) => db.query('ticks').collect())).map((tick) => tick.at)
    // A fresh room has no tick at its start, so the one at `start` comes from after the clock was
    // set back. The next follows 1000 hours later, not after the 3000 hours that the room had run
    // ahead.
    expect(times.slice(0, 2)).toEqual([start, start + 1000 * HOUR_MS])
  })

  // Counted from 10:30 on a Sunday. A time equal to the start doesn't count, so minute 30 gives
  // 11:30. Day 30 skips February. In the last row both the day of the month and the weekday are
  // limited, and either is enough: Tuesday the 2nd comes before the 15th.
  it.each<[CronSchedule, string]>([
    [{ type: 'hourly', minuteUTC: 30 }, '2027-01-31T11:30'],
    [{ type: 'daily', hourUTC: 3 }, '2027-02-01T03:00'],
    [{ type: 'weekly', dayOfWeek: 'saturday', hourUTC: 3, minuteUTC: 5 }, '2027-02-06T03:05'],
    [{ type: 'monthly', day: 30, hourUTC: 0 }, '2027-03-30T00:00'],
    [{ type: 'cron', cron: '*/20 8-10,14 * * *' }, '2027-01-31T10:40'],
    [{ type: 'cron', cron: '0 0 15 * 2' }, '2027-02-02T00:00'],
  ])('finds the next time of %j', (schedule, expected) => {
    expect(nextCronTime(schedule, Date.parse('2027-01-31T10:30Z'))).toBe(Date.parse(`${expected}Z`))
  })
})

describe('a stored file', () => {
  async function upload() {
    const room = await openFixtureRoom()
    const address = await room.anonymous.mutation(api.work.uploadAddress)
    // Posts to the first address unless told otherwise. `upload` has then used that address up,
    // which the last test relies on.
    const post = (to = address) => room.fetch(to, { method: 'POST', body: 'hi', headers: { 'content-type': 'text/x' } })
    const { storageId } = await (await post()).json()
    return { room, post, storageId }
  }

  it('is served at its own address alone, until it is deleted', async () => {
    const { room, storageId } = await upload()
    const address = String(await room.run(({ storage }) => storage.getUrl(storageId)))
    const response = await room.fetch(address)
    expect([response.headers.get('content-type'), await response.text()]).toEqual(['text/x', 'hi'])
    expect(await room.run(({ db }) => db.system.query('_storage').collect())).toMatchObject([
      { _id: storageId, size: 2, sha256: createHash('sha256').update('hi').digest('base64') },
    ])
    // Knowing the id isn't enough to read the file: the address from `getUrl` differs from one
    // made of the id.
    expect((await room.fetch(`${room.url}/api/storage/${storageId}`)).status).toBe(404)

    // The rejection after the delete rolls the whole mutation back, so the file itself has to
    // survive as well. The action below proves it by reading the file and storing an upper-case
    // copy.
    const undone = room.run(({ storage }) => storage.delete(storageId).then(() => Promise.reject(new Error('Undo.'))))
    await expect(undone).rejects.toThrow('Undo.')
    const copy = await room.anonymous.action(api.work.shout, { storageId })
    expect(await (await room.fetch(String(copy))).text()).toBe('HI')
    await room.run(({ storage }) => storage.delete(storageId))
    expect((await room.fetch(address)).status).toBe(404)
  })

  it('comes in by an address that works once, and not for ever', async () => {
    const { room, post } = await upload()
    // The address was spent by `upload`. A second one that nobody used is refused too once an hour
    // has passed.
    expect((await post()).status).toBe(401)
    const unused = await room.anonymous.mutation(api.work.uploadAddress)
    await room.advance(HOUR_MS)
    expect((await post(unused)).status).toBe(401)
  })
})
