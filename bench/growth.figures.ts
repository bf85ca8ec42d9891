/*
 * Measures how many documents a room's functions read, and how much goes out to open windows, when
 * a large team does one thing at a time. The first test fills one room, opens the queries of a
 * window for each member, and hands single actions to `cost`, which reports both sums against a
 * ceiling. Those actions share the room, so each is measured on top of what the earlier ones left
 * behind, and their order matters. The second test has `readsAfter` build two rooms, one with nine
 * months of work and one with a day's, and allows the older one twice the reads of the newer.
 */
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import {
  makeTeam,
  openRoom,
  pairMachine,
  type TestMachine,
  type TestMember,
  type TestRun,
} from '@varlo/backend/testing'
import { it } from 'vitest'
import { report } from './figures'
import { growRoom, NINE_MONTHS } from './grownRoom'
import { newsQuery, type OpenChannel, windowQueries } from './openWindow'

const MEMBERS = 50
const MACHINES = 10
const RUNS = 100
const CHANNELS = 20
const UNREAD = 100

it('what a team of 50 with 100 live runs costs the room', async () => {
  const room = await openRoom()
  const names = Array.from({ length: MEMBERS }, (_, index) => `Member${index}`)
  const { teamId: _teamId, ...people } = await makeTeam(room, names as [string])
  const members = Object.values<TestMember>(people)
  // Indexes wrap around the team: run 99 belongs to member 49, and index 101 to member 1.
  const member = (index: number) => members[index % MEMBERS] as TestMember
  const machines: TestMachine[] = []
  for (let index = 0; index < MACHINES; index++)
    machines.push(await pairMachine(room, member(index), { limits: { slots: 20 } }))

  const channelIds = []
  for (let index = 0; index < CHANNELS; index++) {
    const channelId = await member(0).mutation(api.channels.create, { name: `topic-${index}` })
    for (let count = 0; count < UNREAD; count++) {
      // Members 0 to 4 take turns, so each of them posts 20 of a channel's 100 messages. The
      // writer measured later, member 7, is none of them.
      await member(count % 5).mutation(api.messages.post, { channelId, body: `The tide table ${count} is ready` })
    }
    channelIds.push(channelId)
  }
  const runs: TestRun[] = []
  // Every second one has a task, and the others are unfiled.
  const start = async (index: number, machine = machines[index % MACHINES]) => {
    const taskId = index % 2 ? undefined : await member(index).mutation(api.tasks.create, { title: `Task ${index}` })
    // Handing back a function keeps the two steps apart: the task exists once `start` resolves,
    // and the run starts when the function is called. `cost` can thus measure the start alone. The
    // push lets later steps find the newest run at the end of `runs`.
    return async () => void runs.push((await machine?.start(member(index), { taskId })) as TestRun)
  }
  for (let index = 0; index < RUNS; index++) await (await start(index))()

  const channelId = channelIds[0] as (typeof channelIds)[number]
  const watches: { values: unknown[] }[] = []
  for (const one of members) {
    await one.mutation(api.members.heartbeat, { active: true, sessionId: 'window' })
    // With 20 channels a window holds 16 plain queries, 20 for single channels, 5 more and the
    // news query, so 42 watches, or 2,100 for the team. Passing `UNREAD` as the newest seq relies
    // on a channel numbering its posts from 1.
    watches.push(...(await openWindow(one, { channelIds, channelId, newestSeq: UNREAD })))
  }

  /** All that the room does for it, and what it sends to the windows. */
  async function cost(name: string, work: () => Promise<unknown>, most: { read: number; sentKb: number }) {
    // Emptied in place, so that each watch keeps its array and `sent` counts just the answers that
    // this work brings.
    for (const { values } of watches) values.length = 0
    const usage = [...(await room.usageOf(work))].toSorted(([, a], [, b]) => b.documentsRead - a.documentsRead)
    const total = (measure: 'runs' | 'documentsRead') => usage.reduce((sum, [, one]) => sum + one[measure], 0)
    // This adds up the characters of the JSON, not its bytes in UTF-8: an emoji such as 👍 counts
    // as 2, though it takes 4 bytes.
    const sent = watches
      .flatMap(({ values }) => values)
      .reduce<number>((sum, one) => sum + JSON.stringify(one).length, 0)
    // Sorting put the function with the most reads first. The defaults cover work that runs no
    // function at all, where `usage` is empty.
    const [[costliest, { documentsRead }] = ['nothing', { documentsRead: 0 }]] = usage
    const baseline = { name: `in ${total('runs')} function runs, of them ${costliest}`, value: documentsRead }
    report({ name, value: total('documentsRead'), unit: 'documents read', atMost: most.read, baseline })
    report({ name: `${name}, sent`, value: sent / 1000, unit: 'KB', atMost: most.sentKb })
  }

  const writer = member(7)
  const post = (replyTo?: Id<'messages'>) =>
    writer.mutation(api.messages.post, { channelId, body: 'One more', replyTo })
  // Posted outside `cost`, because the reply and the reaction need a message to point at and its
  // reads belong to neither.
  const messageId = await post()
  await cost('A post, with 20 channels of 100 unread', () => post(), { read: 1_000, sentKb: 60 })
  await cost('A reply', () => post(messageId), { read: 1_200, sentKb: 60 })
  const react = () => writer.mutation(api.messages.react, { messageId, emoji: '👍' })
  await cost('A reaction', react, { read: 700, sentKb: 60 })
  await cost('A read mark', () => member(8).mutation(api.channels.markRead, { channelId }), { read: 30, sentKb: 1 })

  // `start` gives even indexes a task, so 100 is the run with one and 101 the run without.
  for (const [kind, index] of [
    ['with a task', RUNS],
    ['without a task', RUNS + 1],
  ] as const) {
    // The inner `await` is done before `cost` is entered, which leaves the creation of the task
    // out of the figure.
    await cost(`A start of a run ${kind}`, await start(index), { read: 1_200, sentKb: 20 })
    // Has to come after the measured start, since that is what pushes this run.
    const run = runs.at(-1)
    await cost(`A change of state of a run ${kind}`, async () => run?.report('working'), { read: 800, sentKb: 15 })
    await cost(`An end of a run ${kind}`, async () => run?.exit(), { read: 800, sentKb: 15 })
  }
  const taskId = await writer.mutation(api.tasks.create, { title: 'Chart the harbour' })
  const projectId = await writer.mutation(api.projects.create, { name: 'Harbour', repos: [] })
  const move = () => writer.mutation(api.tasks.update, { taskId, projectId })
  await cost('A task moved', move, { read: 30, sentKb: 1 })

  const beat = (one: TestMember, active = true) => one.mutation(api.members.heartbeat, { active, sessionId: 'window' })
  await cost('Someone going away', () => beat(writer, false), { read: 500, sentKb: 250 })
  await cost('A beat of a bridge', async () => machines[0]?.heartbeat(), { read: 10, sentKb: 1 })
  await cost('A bridge going offline', async () => machines[0]?.sayGoodbye(), { read: 2_000, sentKb: 300 })
  // Each member moves the clock on by 60,000 / 50 = 1,200 ms and beats once, so a round of the
  // team makes a minute. Machines beat at indexes 0 and 25, which is every 30 seconds. Five
  // minutes come to 250 beats of members and 100 of machines.
  const rest = async () => {
    for (let minute = 0; minute < 5; minute++) {
      for (const [index, one] of members.entries()) {
        await room.advance(60_000 / MEMBERS)
        await beat(one)
        if (index % (MEMBERS / 2) === 0) for (const machine of machines) await machine.heartbeat()
      }
    }
  }
  // Machine 0 said goodbye just before. Its first beat after that is sent outside `cost`, so that
  // whatever it sets off isn't counted as idling.
  await machines[0]?.heartbeat()
  await cost('Five idle minutes', rest, { read: 5_000, sentKb: 1_000 })
})

it('what nine months of work add to what the room reads', async () => {
  const grown = await readsAfter(NINE_MONTHS)
  const fresh = await readsAfter({ days: 1, messages: 840, runs: 60 })
  for (const [name, reads] of grown) {
    // Both maps are filled from the same list of names, so the fallback isn't reached. A work that
    // reads 300 documents in the new room may read 600 in the old one.
    const baseline = { name: 'in a new room', value: fresh.get(name) ?? 0 }
    report({
      name: `${name} after nine months`,
      value: reads,
      unit: 'documents read',
      atMost: 2 * baseline.value,
      baseline,
    })
  }
})

/**
 * Grows a room, then runs each work once and adds up the reads of all functions that ran for it.
 * The seq and the dates are taken after the growth, as they have to describe the grown room.
 */
async function readsAfter(growth: typeof NINE_MONTHS): Promise<Map<string, number>> {
  const room = await openRoom()
  const { ana, ben } = await makeTeam(room, ['Ana', 'Ben'])
  const create = (name: string) => ana.mutation(api.channels.create, { name })
  const channelIds = [await create('maps'), await create('charts'), await create('harbour')]
  const [channelId] = channelIds as [Id<'channels'>, ...Id<'channels'>[]]
  const machine = await pairMachine(room, ben)
  const run = await machine.start(ben, { taskId: await ben.mutation(api.tasks.create, { title: 'A chart' }) })
  await run.exit()
  await growRoom(room, { writer: ben, channelIds, runId: run.runId }, growth)
  await machine.start(ben)

  const newestSeq = (await ana.query(api.channels.unread, { channelIds: [channelId] }))[0]?.lastSeq ?? 0
  const lastWeek = { query: 'charts', from: room.now() - 7 * 24 * 60 * 60_000 }
  // The order counts: nothing here closes the watches that the first work opens, so they are still
  // there when the post is measured, and the later works find a room with that post in it.
  const works: [string, () => Promise<unknown>][] = [
    ['Opening a window', () => openWindow(ana, { channelIds, channelId, newestSeq })],
    ['A post', () => ben.mutation(api.messages.post, { channelId, body: 'One more' })],
    ["The Inbox's Team view", () => ana.query(api.inbox.get, { view: 'team' })],
    ['A search within dates', () => ana.query(api.messages.search, lastWeek)],
    ['The newest within dates', () => ana.query(api.messages.search, { ...lastWeek, sort: 'newest' })],
  ]
  const reads = new Map<string, number>()
  for (const [name, work] of works) {
    const usage = await room.usageOf(work)
    reads.set(
      name,
      [...usage.values()].reduce((sum, { documentsRead }) => sum + documentsRead, 0),
    )
  }
  await room.close()
  return reads
}

async function openWindow({ watch }: TestMember, open: OpenChannel) {
  const watches: { values: unknown[] }[] = []
  for (const [query, args] of [...windowQueries(open), newsQuery(open.channelId, open.newestSeq)])
    watches.push(await watch(query, args))
  return watches
}
