/*
 * Each test changes tasks on the board or in the room and polls until the other side shows the
 * outcome. What is made before the bridge starts tests its catch-up, and what is made later tests
 * live events. Where a test must show that something did not happen, it sends one more task or
 * message and waits for that, since the bridge has passed the earlier ones by then. The tests of
 * the footer call the text functions alone, with no bridge.
 */
import { readFile, rm } from 'node:fs/promises'
import { api } from '@varlo/backend/api'
import { pairMachine } from '@varlo/backend/testing'
import { describe, expect, it } from 'vitest'
import { readTasks } from '../sides/room'
import { openBothSides, soon } from '../testing/bridged'
import { formatVarloTaskTextForBoard, upsertBoardStatusFooter } from './taskText'

/**
 * The plans of both sides use one notation, so a test can compare them directly.
 */
async function openWithTasks() {
  const sides = await openBothSides()
  const { ana, board, roomTasks } = sides
  type TaskId = Awaited<ReturnType<typeof roomTasks>>[number]['taskId']
  return {
    ...sides,
    // Tests of a run without tasks call startBridge themselves.
    start: () => sides.startBridge({ syncTasks: true }),
    /** Each task as "title < what it needs". */
    async roomPlan() {
      // One read gives the tasks and the titles of what they need, so both belong to the same
      // moment. A needed task that isn't in the list leaves an empty name, as in "Mast < ".
      const all = await roomTasks()
      const titleOf = ({ taskId }: { taskId: TaskId }) => all.find((task) => task.taskId === taskId)?.title
      return all.map((task) => [task.title, ...task.needs.map(titleOf)].join(' < '))
    },
    // This stands in the board's own memory and needs no await. A task shows its whole text, as in
    // "Mast\n\nOf pine < Hull".
    boardPlan: () =>
      board.tasks
        .list()
        .map(({ text, task }) => [text, ...task.needs.map((id) => board.posts.get(id).text)].join(' < ')),
    // Gives what follows the footer's label, such as "claimed by Noor". It is undefined while the
    // task or its footer has yet to come, so it can be polled from the start.
    statusOf: async (title: string) =>
      (await roomTasks()).find((task) => task.title === title)?.description?.split('Board status: ')[1],
    // The claim is an argument, so it is made before the completion that needs it. The line break
    // in the result tests that a status stays on one line.
    complete: (id: string) => board.tasks.complete('Noor', id, board.tasks.claim('Noor', id, 'noor'), 'All\nwell'),
    // The task is closed by way of a run: one is started for it on a paired machine, ends, and is
    // then kept.
    async close(taskId: TaskId) {
      const run = await (await pairMachine(sides.host, ana)).start(ana, { taskId, harness: 'shell' })
      await run.exit()
      await ana.mutation(api.tasks.keepRun, { taskId, runId: run.runId })
    },
  }
}

describe('a board task', () => {
  it('comes with what it waits for, frees its dependents when completed and holds them again when reopened', async () => {
    const { board, start, roomPlan, roomTasks, roomBodies, statusOf, complete } = await openWithTasks()
    // Completed before the bridge starts, so it never reaches the room, and Mast's need of it is
    // left out there. Hull is just as old but still open, and comes because Mast needs it.
    const done = board.tasks.create('Noor', { text: 'Done' })
    complete(done.id)
    const hull = board.tasks.create('Noor', { text: 'Hull' })
    board.tasks.create('Noor', { text: 'Not needed' })
    const { errors } = await start()
    // The blank first line is passed over when the title is taken, which gives "Mast".
    const mast = board.tasks.create('Noor', { text: '\nMast\nOf spruce', needs: [done.id, hull.id] })
    await soon(roomPlan).toEqual(['Hull', 'Mast < Hull'])

    board.tasks.move('Noor', mast.id, 'blocked', 'blocked', { kind: 'parts', reason: 'No wood' })
    board.posts.edit('Noor', mast.id, 'Mast\nOf pine')
    // The edit replaces the text above the footer, and the status of the earlier move has to
    // survive it.
    await soon(async () => (await roomTasks())[1]?.description).toBe(
      `Mast\nOf pine\n\n[Vercel Board ${board.url} #dev task ${mast.id}]\nBoard status: blocked (parts) — No wood`,
    )
    complete(hull.id)
    await soon(roomPlan).toEqual(['Hull', 'Mast'])
    expect(await statusOf('Hull')).toBe('completed by Noor — All well')
    board.tasks.reopen('Noor', hull.id)
    await soon(roomPlan).toEqual(['Hull', 'Mast < Hull'])
    board.tasks.setNeeds('Noor', mast.id, [])
    await soon(roomPlan).toEqual(['Hull', 'Mast'])
    // Nothing was reported, no task came as a chat message, and the bridge sent the board no POST,
    // so the changes didn't echo.
    expect([errors, await roomBodies(), board.requests.filter((line) => line.startsWith('POST'))]).toEqual([[], [], []])
  })

  it('in a cycle is reported once, and left out', async () => {
    const { board, start, roomPlan } = await openWithTasks()
    const hen = board.tasks.create('Noor', { text: 'Hen' })
    const { errors } = await start()
    const egg = board.tasks.create('Noor', { text: 'Egg', needs: [hen.id] })
    // No await stands between making Egg and this line, so the bridge can't ask for Hen before the
    // circle is closed.
    board.tasks.get(hen.id).task.needs = [egg.id]
    board.tasks.create('Noor', { text: 'Next' })
    // Next was made after Egg, so its arrival shows that the cycle doesn't hold up later tasks.
    await soon(roomPlan).toEqual(['Next'])
    expect(errors).toEqual([`Vercel Board task dependency cycle detected involving #${egg.id}`])
  })

  it('that was made during a run without tasks is fetched by the next run with them', async () => {
    const { board, start, startBridge, roomPlan, roomBodies } = await openWithTasks()
    await (await start()).stop()
    const withoutTasks = await startBridge()
    board.tasks.create('Noor', { text: 'Hull' })
    // Without task sync the new task arrives as a message, so this run has already moved past it
    // when it stops.
    await soon(roomBodies).toHaveLength(1)
    await withoutTasks.stop()
    await start()
    // A plain expect, without polling: the catch-up must have brought the task by the time the
    // bridge is ready.
    expect(await roomPlan()).toEqual(['Hull'])
  })

  it('that the room edits gets a note, where the bridge may not edit it', async () => {
    const { ana, board, start, roomTasks, boardTexts } = await openWithTasks()
    await start()
    board.tasks.create('Noor', { text: 'Hull' })
    await soon(roomTasks).toHaveLength(1)
    for (const { taskId } of await roomTasks()) await ana.mutation(api.tasks.update, { taskId, title: 'Keel' })
    // The board refuses the edit with 403, so its text stays "Hull" and a reply carries the
    // change. The description still begins with "Hull", which differs from the title "Keel", so
    // the note has both.
    await soon(boardTexts).toEqual(['Hull', 'Varlo Roda task updated: **Keel**\n\nHull'])
  })
})

describe('edited on both sides while the bridge was away', () => {
  // Where a task was made can't be told from its marker: a claim on the board writes one, and an edit may take it out.
  it.each([
    {
      side: 'board',
      change: { title: 'Mast', description: '' },
      text: 'Keel',
      note: "Varlo Roda task text is replaced by the board's. It was:\n\nMast",
    },
    {
      side: 'room',
      change: { title: 'Mast' },
      text: 'Mast',
      note: 'Varlo Roda task text replaces this one:\n\nKeel',
    },
  ])('a task of the $side keeps the text from there, and one note has the other', async (row) => {
    const { side, change, text, note } = row
    const { ana, board, start, roomTasks, roomBodies, boardTexts, statusOf, stateFile } = await openWithTasks()
    const first = await start()
    if (side === 'board') board.tasks.create('Noor', { text: 'Hull' })
    else await ana.mutation(api.tasks.create, { title: 'Hull' })
    // Not the task itself: the bridge may yet have to note whose copy that is.
    await soon(() => readFile(stateFile, 'utf8')).toContain('"textKey": "Hull"')
    // The claim puts a footer on the room's copy, whichever side made the task. In the board's row
    // the room's edit then takes it out again.
    board.tasks.claim('Noor', '1', 'noor')
    await soon(() => statusOf('Hull')).toBe('claimed by Noor')
    await first.stop()

    // For the room's row: the post is the bridge's there, and Noor has to be able to edit it.
    board.posts.moderators.add('Noor')
    board.posts.edit('Noor', '1', 'Keel')
    for (const { taskId } of await roomTasks()) await ana.mutation(api.tasks.update, { taskId, ...change })
    // The board takes the note but its answer is lost, so this start fails. The next one must find
    // the note among the board's events instead of posting it again.
    board.failOnce(/^POST \/messages$/, { acts: true, answer: 'lost' })
    await expect(start()).rejects.toThrow('catch-up failed')
    await start()
    board.posts.post('Noor', { text: 'last' })
    // Once this message is through, a note copied into the room would be there too.
    await soon(roomBodies).toEqual([expect.stringContaining('last')])
    await soon(boardTexts).toEqual([text, note, 'last'])
    expect((await roomTasks()).map(({ title }) => title)).toEqual([text])
  })
})

describe('a room task', () => {
  it('goes with what it waits for, once though answers are lost, and its close completes it', async () => {
    const { ana, board, start, boardPlan, roomPlan, close } = await openWithTasks()
    const hull = await ana.mutation(api.tasks.create, { title: 'Hull' })
    await ana.mutation(api.tasks.create, { title: 'Not needed' })
    await start()
    // Each of these requests takes effect once without the bridge learning of it. A retry that
    // didn't look for the earlier effect would show up as a second task or a failed completion.
    for (const line of [/POST \/tasks$/, /edit$/, /claim$/, /complete$/])
      board.failOnce(line, { acts: true, answer: 'lost' })
    const mast = await ana.mutation(api.tasks.create, { title: 'Mast', needs: [hull] })
    // Both older tasks were there before the start, but only Hull is needed by a new one, so only
    // Hull goes along.
    await soon(boardPlan).toEqual(['Hull', 'Mast < Hull'])
    await ana.mutation(api.tasks.update, { taskId: mast, description: 'Of pine' })
    await soon(boardPlan).toEqual(['Hull', 'Mast\n\nOf pine < Hull'])
    await close(hull)
    await soon(() => board.tasks.list().map(({ task }) => task)).toMatchObject([
      { state: 'completed', result: 'Closed in Varlo Roda' },
      { state: 'ready' },
    ])
    // The room keeps the need of its closed task, unlike Mast's need of a completed Hull when both
    // come from the board.
    expect(await roomPlan()).toEqual(['Hull', 'Not needed', 'Mast < Hull'])
  })

  it('that is edited on both sides at once ends up the same on both', async () => {
    const { ana, board, start, crossEdits, roomTasks, boardTexts, roomBodies } = await openWithTasks()
    await start()
    const taskId = await ana.mutation(api.tasks.create, { title: 'Hull' })
    await soon(boardTexts).toEqual(['Hull'])
    // The board's edit to "Keel" is heard only after "Mast" has been written over it. Applying it
    // then would undo the room's newer title.
    await crossEdits('1', 'Keel', async () => {
      await ana.mutation(api.tasks.update, { taskId, title: 'Mast' })
      await soon(boardTexts).toEqual(['Mast'])
    })
    board.posts.post('Noor', { text: 'last' })
    await soon(roomBodies).toHaveLength(1)
    expect(await roomTasks()).toMatchObject([{ title: 'Mast' }])
  })

  it("says that it is closed in its thread when someone else holds the board's claim", async () => {
    const { ana, board, start, boardTexts, roomBodies, close } = await openWithTasks()
    await start()
    const taskId = await ana.mutation(api.tasks.create, { title: 'Hull' })
    await soon(boardTexts).toEqual(['Hull'])
    // With Noor holding the claim the bridge can't complete the task, so the close becomes a reply
    // to it.
    board.tasks.claim('Noor', '1', 'noor')
    await close(taskId)
    await soon(() => board.posts.list().at(-1)).toMatchObject({ re: '1', text: 'Varlo Roda task status: **closed**' })
    board.posts.post('Noor', { text: 'last' })
    await soon(roomBodies).toEqual([expect.stringContaining('last')])
  })

  it("stays in the room when it is another project's, or private", async () => {
    const { ana, startBridge, boardTexts } = await openWithTasks()
    const projectId = await ana.mutation(api.projects.create, { name: 'Boat', repos: [] })
    await startBridge({ syncTasks: true, projectId })
    const elsewhere = await ana.mutation(api.tasks.create, { title: 'Elsewhere' })
    await ana.mutation(api.tasks.create, { title: 'Waits for it', projectId, needs: [elsewhere] })
    // Made last, so its arrival shows that the two before it were passed over. One has no project,
    // and the other waits for that one.
    await ana.mutation(api.tasks.create, { title: 'Hull', projectId })
    await soon(boardTexts).toEqual(['Hull'])
    expect(readTasks([{ taskId: 't', title: 'Secret', column: 'working', private: true }])).toEqual([])
  })
})

it('a board task that has been in the room twice goes no further, but one that the room copied by hand does', async () => {
  const { ana, board, start, roomTasks, roomBodies } = await openWithTasks()
  const { errors } = await start()
  board.tasks.create('Noor', { text: 'Hull' })
  await soon(roomTasks).toHaveLength(1)
  const footer = `[Vercel Board ${board.url} #dev task 1]\nBoard status: ready`
  // Two footers of the same board and channel with nothing but blank space between them are the
  // sign of a second round.
  const twice = `Round\n\n${footer}\n\n${footer}`
  await ana.mutation(api.tasks.create, { title: 'By hand', description: twice })
  await soon(() => board.tasks.list().map(({ text }) => text)).toEqual(['Hull', `By hand\n\n${twice}`])
  // Only the first of these is stopped. "Once" has a single footer, "Joined" has words between its
  // two, and "Last" shows that all were handled.
  for (const text of [twice, `Once\n\n${footer}`, `Joined\n\n${footer}\n\nMore\n\n${footer}`, 'Last']) {
    board.tasks.create('Noor', { text })
  }
  await soon(async () => (await roomTasks()).map(({ title }) => title)).toEqual([
    ...['Hull', 'By hand', 'Once', 'Joined', 'Last'],
  ])
  expect([errors, await roomBodies()]).toEqual([[], []])
})

it('twins find each other again when the state file is lost, and what happened meanwhile is applied', async () => {
  const { ana, board, start, stateFile, roomPlan, boardPlan, boardTexts, statusOf, complete, close } =
    await openWithTasks()
  const first = await start()
  const keel = await ana.mutation(api.tasks.create, { title: 'Keel' })
  await soon(boardPlan).toHaveLength(1)
  await close(keel)
  await soon(() => board.tasks.get('1').task.state).toBe('completed')
  const hull = board.tasks.create('Noor', { text: 'Hull' })
  board.tasks.create('Noor', { text: 'Mast', needs: [hull.id] })
  await soon(roomPlan).toHaveLength(3)
  const sail = await ana.mutation(api.tasks.create, { title: 'Sail' })
  await soon(boardPlan).toHaveLength(4)
  await first.stop()
  // From here the bridge can pair the tasks only by what the two sides themselves hold.
  await rm(stateFile)
  complete(hull.id)
  await ana.mutation(api.tasks.update, {
    taskId: sail,
    needs: [await ana.mutation(api.tasks.create, { title: 'Cloth' })],
  })
  const second = await start()
  // The catch-up names nobody, where a completion heard live gives "completed by Noor — All well".
  expect(await statusOf('Hull')).toBe('completed')
  expect(await roomPlan()).toEqual(['Keel', 'Hull', 'Mast', 'Sail < Cloth', 'Cloth'])
  expect(boardPlan()).toEqual(['Keel', 'Hull', 'Mast < Hull', 'Sail < Cloth', 'Cloth'])
  // Keel was closed long before, and a further start must not announce that in its thread.
  await second.stop()
  await start()
  expect(boardTexts()).not.toContain('Varlo Roda task status: **closed**')
})

describe('the footer', () => {
  const link = { origin: 'https://b.example', channel: 'dev', boardTaskId: '7' }
  const marker = '[Vercel Board https://b.example #dev task 7]'
  // The same task under another channel's name. Its marker has to be kept as it stands, not joined
  // by a second one.
  const foreign = marker.replace('dev', 'ops')

  // A row has the description before, the one after, and the text for the board. The "$&" would
  // turn into the matched text if the status were ever used as a replacement pattern.
  it.each([
    ['', `${marker}\nBoard status: $& ready`, 'T'],
    ['T\u200E \nbody', `T\u200E \nbody\n\n${marker}\nBoard status: $& ready`, 'T\u200E \nbody'],
    ['T\nbody\n\n\n', `T\nbody\n\n${marker}\nBoard status: $& ready`, 'T\nbody'],
    [`a\n\n${marker}\r\nBoard status: old\n\nb`, `a\n\n${marker}\nBoard status: $& ready\n\nb`, 'T\n\na\n\nb'],
    [
      `Board status: mine\n${marker}`,
      `Board status: mine\n${marker}\nBoard status: $& ready`,
      'T\n\nBoard status: mine',
    ],
    [`T\n\n${foreign}\nBoard status: old`, `T\n\n${foreign}\nBoard status: $& ready`, 'T'],
  ])('is written into %j where it belongs, and never sent to the board', (before, description, boardText) => {
    expect(upsertBoardStatusFooter(before, link, '$& ready')).toBe(description)
    expect(formatVarloTaskTextForBoard({ title: 'T', description }, link)).toBe(boardText)
  })
})
