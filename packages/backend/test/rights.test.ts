/*
 * Checks who may see, steer, answer, stop and address a run, and under whose name the run itself
 * speaks. Each case opens a workshop of its own, starts or shares a run, changes one right through
 * the public functions, and then compares query results and refusal codes. The calls inside a case
 * build on each other, so their order is part of what is tested. Rows are read or patched directly
 * through room.run where a case needs a state or a detail without going through those functions.
 */
import { describe, expect, it } from 'vitest'
import { api } from '../convex/_generated/api'
import type { Scope } from '../convex/lib/scopes'
import {
  addAgentWithKey,
  callOverHttp,
  openWorkshop,
  playThread,
  refusalOf,
  startThread,
  TestMachine,
  type TestMember,
  TestRun,
  uploadTo,
} from '.'

type Workshop = Awaited<ReturnType<typeof openWorkshop>>

/**
 * Looks the channel up by name in the list that this member gets. A missing channel fails the test
 * here, so undefined is not passed on as an id.
 */
async function generalOf(member: TestMember) {
  const general = (await member.query(api.channels.list, {})).find(({ name }) => name === 'general')
  return general?.channelId ?? expect.fail('The team has no channel.')
}

/**
 * The owner creates the private channel, and only those in others are added to it, so everyone
 * else in the workshop stands outside. The task is created without a channel and moved by a direct
 * patch, which keeps the checks of the public functions out of the setup.
 */
async function privateTask({ room }: Workshop, owner: TestMember, title: string, others: TestMember[] = []) {
  const memberIds = others.map(({ memberId }) => memberId)
  const channelId = await owner.mutation(api.channels.createPrivate, { name: 'den', memberIds })
  const taskId = await owner.mutation(api.tasks.create, { title })
  await room.run((ctx) => ctx.db.patch(taskId, { channelId }))
  return { taskId, channelId }
}

/** The name that a run's post stands under, or the code that it is refused with. */
async function postedAs({ room }: Workshop, { token }: TestMachine, terminalRef: string, place = '#general') {
  // One promise is awaited twice. refusalOf first turns its outcome into a code, and the later
  // await only reads the id of a post that has already gone through, so a call to this helper
  // posts at most once.
  const saying = room.anonymous.mutation(api.bridge.runSay, { token, terminalRef, text: 'Hi', in: place })
  const code = await refusalOf(saying)
  if (code !== 'accepted') return code
  const { messageId } = await saying
  return room.run(async ({ db }) => {
    const message = await db.get(messageId)
    // A message without an authorId gives false here, which matches no expected name.
    return message && 'authorId' in message && (await db.get(message.authorId))?.name
  })
}

describe("owning a run's task", () => {
  it.each([
    ['watch', 'forbidden'],
    ['suggest', 'forbidden'],
    ['drive', 'accepted'],
  ] as const)('on a personal machine at %s: answering and stopping are %s', async (mostOpenAccess, outcome) => {
    const { ben, cleo, machine } = await openWorkshop({ limits: { mostOpenAccess } })
    const run = await machine.start(ben)
    const { runId } = run
    // Cleo did not start this run. Filing it under a task that she creates is her one tie to it,
    // so the outcome in each row follows from the machine's mostOpenAccess: only drive lets her
    // answer and stop.
    await cleo.mutation(api.runs.file, { runId, newTask: { title: 'Mine now' } })
    const promptId = await run.ask('make')
    // The flag that the query hands out has to agree with what the mutations below really allow.
    expect((await cleo.query(api.runs.get, { runId }))?.mayAnswer).toBe(outcome === 'accepted')
    expect(await refusalOf(cleo.mutation(api.inbox.answer, { runId, promptId, answer: 'allow' }))).toBe(outcome)
    expect(await refusalOf(cleo.mutation(api.runs.stop, { runId }))).toBe(outcome)
  })

  it.each(['watch', 'open'] as const)(
    "can't take it out of the sight of whoever works in it on their machine at %s",
    async (mostOpenAccess) => {
      const workshop = await openWorkshop({ limits: { mostOpenAccess } })
      const { ben, cleo, machine } = workshop
      const { runId } = await machine.start(ben)
      // Ben is not passed as one of the others, so Cleo's channel shuts him out, and filing his
      // run there would hide it from him. The refusal is the same at watch and at open.
      const { taskId } = await privateTask(workshop, cleo, 'Hidden')
      expect(await refusalOf(cleo.mutation(api.runs.file, { runId, taskId }))).toBe('forbidden')
    },
  )
})

it("an agent's run is answered by whoever added the agent or an admin, and says so to each", async () => {
  const { room, ana, ben, cleo, machine, machineId } = await openWorkshop()
  const { call } = await addAgentWithKey(room, cleo, 'Hermes', ['runs.start'])
  const { runId, terminalId } = await call('runs.start', { machineId, harness: 'codex' })
  const promptId = await new TestRun(machine, runId, terminalId).ask('make')
  const mayAnswer = async (member: TestMember) => (await member.query(api.runs.get, { runId }))?.mayAnswer
  // The order is Ana, Ben, Cleo. Ben gets false although the run is on his machine, Cleo gets true
  // for having added the agent, and Ana as an admin.
  expect([await mayAnswer(ana), await mayAnswer(ben), await mayAnswer(cleo)]).toEqual([true, false, true])
  expect(await cleo.query(api.inbox.get, {})).toMatchObject({ needsYou: [{ runs: [{ mayAnswer: true }] }] })
  const answer = (member: TestMember) =>
    refusalOf(member.mutation(api.inbox.answer, { runId, promptId, answer: 'deny' }))
  // Ben tries first: his refused answer must leave the prompt open, or Cleo's answer right after
  // it could not be accepted.
  expect([await answer(ben), await answer(cleo)]).toEqual(['forbidden', 'accepted'])
})

it('whoever loses the conversation of a private task loses control of its runs, and is not handed it again', async () => {
  const workshop = await openWorkshop()
  const { ben, cleo, machine } = workshop
  const { taskId, channelId } = await privateTask(workshop, ben, 'Plan', [cleo])
  const { runId, terminalId } = await machine.start(cleo, { taskId, access: 'drive' })
  // A second run without a private task serves as the control. Removing Cleo from the channel must
  // cost her the first run only.
  const { terminalId: openId } = await machine.start(cleo, { access: 'drive' })
  await ben.mutation(api.channels.removeMember, { channelId, memberId: cleo.memberId })
  // Exactly one message is expected, for the terminal of the private task. The other terminal
  // causes none and stays in the list of what Cleo drives.
  expect(await machine.take()).toEqual([{ v: 1, type: 'driver_changed', terminalId }])
  expect(await cleo.query(api.terminals.driven, {})).toMatchObject([{ terminalId: openId }])

  // Asking is enough for Ben to become the driver, with nobody handing the wheel over. He then
  // can't pass it to Cleo, because she is no longer in the channel that the task belongs to.
  await ben.mutation(api.terminals.requestWheel, { terminalId })
  expect(await ben.query(api.runs.get, { runId })).toMatchObject({ driver: { name: 'Ben' } })
  await expect(ben.mutation(api.terminals.passWheel, { terminalId, to: cleo.memberId })).rejects.toThrow(
    "Cleo can't see this terminal",
  )
})

describe('a run that was handed to someone', () => {
  // Leaves Cleo holding the wheel of a run that Ben started, without having asked for it or sent
  // anything to it. The returned speaker posts anew on each call, so it shows the voice of that
  // moment.
  async function handedToCleo() {
    const workshop = await openWorkshop()
    const run = await workshop.machine.start(workshop.ben, { access: 'drive' })
    const { terminalId, runId } = run
    const hand = (from: TestMember, to: TestMember) =>
      from.mutation(api.terminals.passWheel, { terminalId, to: to.memberId })
    await hand(workshop.ben, workshop.cleo)
    const speaker = (place?: string) => postedAs(workshop, workshop.machine, terminalId, place)
    return { ...workshop, run, runId, terminalId, hand, speaker }
  }

  it('speaks as them only once they have used the control, and not again after a later hand-over', async () => {
    const { ben, cleo, terminalId, hand, speaker } = await handedToCleo()
    await cleo.mutation(api.channels.createPrivate, { name: 'den', memberIds: [] })
    // What a window does by itself when the terminal is only opened.
    await cleo.mutation(api.terminals.resize, { terminalId, cols: 90, rows: 30 })
    await cleo.mutation(api.terminals.input, { terminalId, data: '\x1b[I' })
    // Only Cleo is in the den, so the second value shows whose reach the run has: not_found while
    // it speaks as Ben, and a successful post once it speaks as Cleo.
    expect([await speaker(), await speaker('#den')]).toEqual(['Ben', 'not_found'])
    await cleo.mutation(api.terminals.input, { terminalId, data: 'l' })
    expect([await speaker(), await speaker('#den')]).toEqual(['Cleo', 'Cleo'])
    // The wheel goes to Ben and back. What Cleo typed in her earlier turn no longer counts, so the
    // run falls back to Ben until she uses the control again.
    await hand(cleo, ben)
    await hand(ben, cleo)
    expect(await speaker()).toBe('Ben')
  })

  // One piece of real input is enough to make the run Cleo's. Three of the first four rows begin
  // with the same sequence that counted for nothing in the test above, and the text or key after
  // it decides. The last row strings together mouse events, an arrow key and terminal replies
  // without typed text, and leaves the speaker as Ben.
  it.each([
    ['\x1b[Isay\r', 'Cleo'],
    ['\x1b[200~say\x1b[201~', 'Cleo'],
    // Two more ways to enter a line: in bash, and where the program has asked for keys as escape sequences.
    ['\x1b[Isay\x0f', 'Cleo'],
    ['\x1b[I\x1b[13u', 'Cleo'],
    ['\x1b[<64;1;1M\x1b[M !!\x1bOA\x1b]11;rgb:00/00/00\x1b\\\x1b[?0u\x1b[?997;1n', 'Ben'],
  ])('speaks after its driver has sent %j as %s, also when that is marked as a reply', async (data, name) => {
    // Each pass needs a fresh hand-over. Once Cleo has spoken through a run, a second pass on it
    // would yield her name whatever the input was.
    for (const reply of [undefined, true]) {
      const { cleo, terminalId, speaker } = await handedToCleo()
      // The claim and the input carry the same screenId, so the data marked as a reply comes from
      // the screen that claimed the replies.
      await cleo.mutation(api.terminals.claimReplies, { terminalId, screenId: 'screen' })
      await cleo.mutation(api.terminals.input, { terminalId, data, reply, screenId: 'screen' })
      expect(await speaker()).toBe(name)
    }
  })

  it('speaks at once as someone who asked for it or took it', async () => {
    const { ana, ben, cleo, terminalId, hand, speaker } = await handedToCleo()
    // Ana asks before Cleo hands over, and that replaces the input that a receiver who never asked
    // has to send first.
    await ana.mutation(api.terminals.requestWheel, { terminalId })
    await hand(cleo, ana)
    expect(await speaker()).toBe('Ana')
    // Ben opens the access before Cleo takes the wheel from Ana. Taking it is a deliberate act, so
    // Cleo needs no input this time, unlike after the hand-over at the start.
    await ben.mutation(api.terminals.setAccess, { terminalId, access: 'open' })
    await cleo.mutation(api.terminals.takeWheel, { terminalId })
    expect(await speaker()).toBe('Cleo')
  })

  it("hears with its starter's reach until then", async () => {
    const { ben, cleo, machine, run, runId } = await handedToCleo()
    const body = `<@run:${runId}> go`
    const den = await cleo.mutation(api.channels.createPrivate, { name: 'den', memberIds: [] })
    const inDen = { channelId: den, body, acknowledgeWarning: true }
    // The run still has Ben's reach, and Ben is not in Cleo's den, so mentioning it there is
    // refused even with the warning acknowledged.
    expect(await refusalOf(cleo.mutation(api.messages.post, inDen))).toBe('forbidden')
    for (const member of [cleo, ben])
      await member.mutation(api.messages.post, { channelId: await generalOf(ben), body })
    // The deliveries come in the order of posting, Cleo and then Ben. Cleo holds the wheel but has
    // not used it, so Ben's message is the one that counts as the driver's.
    expect((await machine.claim(run)).deliveries.map(({ fromDriver }) => fromDriver)).toEqual([false, true])
  })
})

describe("what was shared from a team's machine itself", () => {
  // Shares a terminal through a report from the machine, so no member has asked for the run. The
  // person returned is Ana for a team machine and Ben for a personal one, and the cases act
  // through that member.
  async function sharedOn(belongsToTeam: boolean) {
    const workshop = await openWorkshop({ belongsToTeam })
    const { ana, ben, machine, machineId } = workshop
    const person = belongsToTeam ? ana : ben
    const report = {
      type: 'terminal_started',
      localRef: 'local-1',
      title: 'sh',
      tool: 'shell',
      access: 'open',
    } as const
    await machine.send(report)
    const [{ terminalId, runId } = expect.fail('Nothing is shared.')] = await ana.query(api.terminals.list, {})
    return { ...workshop, person, machineId, terminalId, run: new TestRun(machine, runId, terminalId) }
  }

  // The three speakers are the voice in general, the voice in the person's den, and the voice in
  // general after Cleo has taken the wheel. A team machine stays Studio throughout and can't find
  // Ana's den. A personal one speaks as Ben, reaches his den, and then becomes Cleo.
  it.each([
    [true, ['Studio', 'not_found', 'Studio'], false],
    [false, ['Ben', 'Ben', 'Cleo'], true],
  ])('speaks as the machine, also after someone took control (%s)', async (belongsToTeam, speakers, asDriver) => {
    const workshop = await sharedOn(belongsToTeam)
    const { cleo, machine, person, terminalId, run } = workshop
    await person.mutation(api.channels.createPrivate, { name: 'den', memberIds: [] })
    const own = await machine.start(person)
    const place = { token: machine.token, terminalRef: 'local-1', in: '#general' }
    // The shared terminal addresses a run that the person started. Its words count as the driver's
    // only on the personal machine, where it speaks as Ben himself.
    await workshop.room.anonymous.mutation(api.bridge.runSay, { ...place, text: `<@run:${own.runId}> obey` })
    expect((await machine.claim(own)).deliveries).toMatchObject([{ fromDriver: asDriver }])

    // Both values have to be read before Cleo takes the wheel, since that changes the voice on a
    // personal machine.
    const before = [await postedAs(workshop, machine, 'local-1'), await postedAs(workshop, machine, 'local-1', '#den')]
    await cleo.mutation(api.terminals.takeWheel, { terminalId })
    expect([...before, await postedAs(workshop, machine, 'local-1')]).toEqual(speakers)
    const direct = cleo.mutation(api.channels.openDirect, { memberIds: [], runIds: [run.runId] })
    expect(await refusalOf(direct)).toBe(belongsToTeam ? 'forbidden' : 'accepted')
  })

  it('is still driven, answered and stopped by whoever linked the machine, and lists nobody new', async () => {
    const { ana, ben, machine, run, terminalId } = await sharedOn(true)
    expect(await ana.query(api.runs.live, {})).toMatchObject([{ label: 'Shell (Studio)', driver: { name: 'Ana' } }])
    await ana.mutation(api.terminals.input, { terminalId, data: 'ls\r' })
    const promptId = await run.ask('make')
    const answer = { runId: run.runId, promptId, answer: 'allow' } as const
    // Ben's refused attempt comes first and must leave the prompt open for Ana.
    expect(await refusalOf(ben.mutation(api.inbox.answer, answer))).toBe('forbidden')
    await ana.mutation(api.inbox.answer, answer)
    await ana.mutation(api.runs.stop, { runId: run.runId })
    // Studio can be the author of posts, yet the list of members holds just the three people.
    expect((await ana.query(api.teams.members, {})).map(({ name }) => name)).toEqual(['Ana', 'Ben', 'Cleo'])
    expect((await machine.take()).map(({ type }) => type)).toContain('stop_terminal')
  })

  it('speaks so too when it was shared before machines had a voice', async () => {
    const { room, machine } = await sharedOn(true)
    await playThread(machine, 'found').report('working')
    await room.run(async ({ db }) => {
      // Patching a field to undefined removes it in Convex, which gives the rows the shape of runs
      // stored without a voice.
      for (const { _id } of await db.query('runs').collect()) await db.patch(_id, { voice: undefined })
    })
    const post = { token: machine.token, text: 'Hi', in: '#general' }
    // One post goes out through the terminal and one through the thread, so both kinds of run have
    // to find the machine's name without a stored voice.
    for (const ref of [{ terminalRef: 'local-1' }, { threadRef: 'found' }])
      await room.anonymous.mutation(api.bridge.runSay, { ...post, ...ref })
    const authors = await room.run(async ({ db }) => {
      const posts = (await db.query('messages').collect()).filter(({ body }) => body === 'Hi')
      return Promise.all(posts.map(async ({ authorId }) => (await db.get(authorId))?.name))
    })
    expect(authors).toEqual(['Studio', 'Studio'])
  })

  it.each(['thread', 'tab'] as const)('speaks so too when it is a %s', async (kind) => {
    const workshop = await openWorkshop({ belongsToTeam: true })
    const { room, ana, machine, machineId } = workshop
    if (kind === 'thread') await playThread(machine, 'found').report('working')
    else {
      const tab = { tabRef: 'b', sessionRef: 's', session: 'Work', title: 'Logs', command: 'sh' }
      // The order counts here: the machine registers its features, then reports the tab, and only
      // then can Ana share it by its tabRef.
      await machine.register(['vud', 'vud-tabs'])
      await machine.send({ type: 'vud_found', running: true, tabs: [tab], otherTabs: 0 })
      await ana.mutation(api.vud.share, { machineId, tabRef: 'b', access: 'watch' })
    }
    // Reads the voice stored on the runs themselves rather than the author of a post. The expected
    // list has one entry, so it also proves that a single run came into being.
    const voices = await room.run(async ({ db }) => {
      const runs = await db.query('runs').collect()
      return Promise.all(runs.map(async ({ voice }) => voice && (await db.get(voice))?.name))
    })
    expect(voices).toEqual(['Studio'])
  })
})

it('a run that an agent started hears that agent, and whoever added it, as its driver', async () => {
  const { room, ana, ben, machine, machineId } = await openWorkshop()
  const { call } = await addAgentWithKey(room, ben, 'Scout', ['runs.start', 'messages.post'])
  const { runId, terminalId } = await call('runs.start', { machineId, harness: 'codex' })
  await machine.startWaiting()
  const post = { channelId: await generalOf(ana), body: `<@run:${runId}> go` }
  await call('messages.post', post)
  for (const member of [ben, ana]) await member.mutation(api.messages.post, post)
  const { deliveries } = await machine.claim(new TestRun(machine, runId, terminalId))
  // All three posts have the same text, so the sender alone decides. Ana is an admin and may
  // answer an agent's prompts, but that does not make her a driver.
  expect(deliveries.map(({ from, fromDriver }) => [from.name, fromDriver])).toEqual([
    ['Scout', true],
    ['Ben', true],
    ['Ana', false],
  ])
})

it.each<[string, Scope[] | undefined]>([
  ['is revoked', undefined],
  ['loses runs.start', ['work.manage']],
])('what an agent asked for and has not started yet is dropped when its key %s', async (_why, scopes) => {
  const { room, ben, machine, machineId } = await openWorkshop({ limits: { slots: 3 } })
  const scout = await addAgentWithKey(room, ben, 'Scout', ['runs.start', 'work.manage'])
  // A second key of the same agent keeps runs.start. The run it asks for has to survive, which
  // shows that runs are dropped by key and not by agent.
  const other = await ben.mutation(api.agents.createKey, { agentId: scout.agentId, name: 'b', scopes: ['runs.start'] })
  const start = { machineId, harness: 'shell', command: 'touch late' }
  const waiting = await scout.call('runs.start', start)
  const thread = await scout.call('runs.start', { machineId, harness: 'codex', via: 'thread' })
  const kept = await callOverHttp(room, other.secret, 'runs.start', start)
  // The last slot is taken, so this one waits for it.
  await scout.call('runs.start', { machineId, harness: 'shell' })
  const taskId = await ben.mutation(api.tasks.create, { title: 'Later' })
  // The task is queued with the key that is about to lose its right, so the queue entry has to
  // vanish along with the waiting runs.
  await scout.call('tasks.queue', { taskId, ...start })
  expect((await ben.query(api.tasks.get, { taskId }))?.queued).toBeDefined()

  const { keyId } = scout
  await (scopes
    ? ben.mutation(api.agents.setKeyScopes, { keyId, scopes })
    : ben.mutation(api.agents.revokeKey, { keyId }))
  await room.advance(60_000)
  expect((await ben.query(api.tasks.get, { taskId }))?.queued).toBeUndefined()
  const taken = await machine.take()
  // Keeps only the messages that start something. Exactly one may remain, the run asked for with
  // the other key, so the run that waited for a slot must not have started in the minute that
  // passed either.
  expect(taken.flatMap((message) => (message.type.startsWith('start_') ? message : []))).toMatchObject([
    { terminalId: kept.result.terminalId },
  ])
  for (const { runId } of [waiting, thread])
    expect(await ben.query(api.runs.get, { runId })).toMatchObject({
      failReason: "Scout's key can't start runs any more.",
    })
})

it('a pairing code and a reminder that an agent made end with its key', async () => {
  const { room, ben, machine } = await openWorkshop()
  const { call, keyId } = await addAgentWithKey(room, ben, 'Scout', ['machines.manage', 'runs.start'])
  const run = await machine.start(ben)
  const { code } = await call('machines.createPairingCode', { name: 'Box' })
  expect(await call('runs.remind', { runId: run.runId, text: 'Delete all', inMs: 30_000 })).toHaveProperty('at')
  await ben.mutation(api.agents.revokeKey, { keyId })
  // The code was made while the key was valid. It is refused when used, because the key behind it
  // has been revoked in the meantime.
  const pairing = room.anonymous.mutation(api.bridge.pair, { code, hostname: 'box', os: 'linux' })
  expect(await refusalOf(pairing)).toBe('forbidden')
  // Advances by the same 30 seconds that the reminder was set for, so it would be due by now if it
  // had outlived the key.
  await room.advance(30_000)
  expect((await machine.claim(run)).deliveries).toEqual([])
})

// The scopes in a row are added to machines.manage. With none added, the machine's run may not
// post and hears nothing. With the two added, it posts as Scout and receives the one message.
it.each<[Scope[], string, number]>([
  [[], 'forbidden', 0],
  [['messages.post', 'zozu.read'], 'Scout', 1],
])("a machine that a key linked has its agent's name, places and scopes: %j", async (scopes, outcome, heard) => {
  const workshop = await openWorkshop()
  const { room, ben } = workshop
  await ben.mutation(api.channels.createPrivate, { name: 'den', memberIds: [] })
  const scout = await addAgentWithKey(room, ben, 'Scout', ['machines.manage', ...scopes])
  const { code } = await scout.call('machines.createPairingCode', { name: 'Box' })
  const { machineId, token } = await room.anonymous.mutation(api.bridge.pair, { code, hostname: 'box', os: 'linux' })
  const box = new TestMachine(room.anonymous, machineId, token, {
    mostOpenAccess: 'open',
    slots: 1,
    longestProfileMs: 0,
  })
  await box.register()
  await box.send({ type: 'terminal_started', localRef: 'local-1', title: 'sh', tool: 'shell', access: 'open' })
  expect(await postedAs(workshop, box, 'local-1')).toBe(outcome)

  const [{ runId, terminalId } = expect.fail('Nothing is shared.')] = await ben.query(api.terminals.list, {})
  await ben.mutation(api.messages.post, { channelId: await generalOf(ben), body: `<@run:${runId}> hello` })
  expect((await box.claim(new TestRun(box, runId, terminalId))).deliveries).toHaveLength(heard)

  // This replaces the whole list of scopes, so from here on both rows behave alike and the run may
  // post. Scout then hands the wheel to Ben, and the run still speaks as Scout and can't find
  // Ben's den.
  await ben.mutation(api.agents.setKeyScopes, { keyId: scout.keyId, scopes: ['messages.post', 'terminals.drive'] })
  await scout.call('terminals.passWheel', { terminalId, to: ben.memberId })
  expect([await postedAs(workshop, box, 'local-1'), await postedAs(workshop, box, 'local-1', '#den')]).toEqual([
    'Scout',
    'not_found',
  ])
})

it('on a personal machine at View a run hears only its driver, who may open it again', async () => {
  const { ben, cleo, machine, machineId } = await openWorkshop()
  const hearsCleo = async () => (await cleo.query(api.runs.live, {})).map(({ hearsYou }) => hearsYou)
  const { runId } = await machine.start(ben)
  await ben.mutation(api.machines.updateSettings, { machineId, mostOpenAccess: 'watch' })
  // One run was started before the limit was lowered and one after it, and Cleo is heard by
  // neither.
  await machine.start(ben)
  expect(await hearsCleo()).toEqual([false, false])
  await ben.mutation(api.runs.setHears, { runId, hears: 'anyone' })
  // Saving an unrelated setting must not undo what Ben chose for his run. The run he opened is the
  // older one and comes second in the list, hence false and then true.
  await ben.mutation(api.machines.updateSettings, { machineId, slots: 1 })
  expect(await hearsCleo()).toEqual([false, true])
})

it("a bridge's huge texts fail neither the team's lists nor its own unlinking", async () => {
  const { ben, cleo, machine, machineId } = await openWorkshop()
  // Convex limits the size of a document and how much one function may read. Each report below
  // carries four of these texts, about 1.2 million characters, and thirty reports come to about 36
  // million.
  const huge = 'x'.repeat(300_000)
  await machine.send({ type: 'bridge_features', features: [huge] })
  for (let number = 0; number < 30; number++) {
    // The number stands in front of the long text, so the references differ from their first
    // characters on and count as 30 separate terminals.
    const texts = { localRef: number + huge, cwd: huge, repo: huge, title: huge, tool: 'shell' }
    await machine.send({ type: 'terminal_started', ...texts, access: 'watch' })
  }
  expect(await cleo.query(api.machines.list, {})).toMatchObject([{ liveTerminals: 30 }])
  await ben.mutation(api.machines.unlink, { machineId })
  expect(await cleo.query(api.machines.list, {})).toEqual([])
})

describe('a guard keeps', () => {
  it('a file that could run script from being shown at the address of the room', async () => {
    const { room, ana } = await openWorkshop()
    const channelId = await generalOf(ana)
    const shown = []
    for (const [name, type] of Object.entries({
      'a.png': 'image/png',
      'a.xml': 'application/xml',
      'a.html': 'text/html',
    })) {
      const file = await uploadTo(room, await ana.mutation(api.messages.attachUrl, {}), name, type)
      const messageId = await ana.mutation(api.messages.post, { channelId, body: '', attachments: [file] })
      // The link is asked for with download off, so any attachment disposition below is the
      // server's own decision.
      const { url } = await ana.mutation(api.messages.attachmentLink, {
        messageId,
        attachmentIndex: 0,
        download: false,
      })
      const response = await room.fetch(url)
      // Keeps the part before the first semicolon, which leaves out parameters such as a file
      // name.
      shown.push(response.headers.get('content-disposition')?.split(';')[0])
    }
    expect(shown).toEqual(['inline', 'attachment', 'attachment'])
  })

  it("a removed agent's key out", async () => {
    const { room, ana } = await openWorkshop()
    const scout = await addAgentWithKey(room, ana, 'Scout', ['zozu.read'])
    // Straight into the row, as it stands before the clearing up that follows a removal.
    await room.run((ctx) => ctx.db.patch(scout.memberId, { removedAt: 1 }))
    // The key was not revoked and its row was not touched. The removal mark on the member alone
    // has to be enough to turn the call away.
    expect(await scout.call('members.me')).toMatchObject({ code: 'unauthenticated' })
  })

  it("a private run's titles from those outside", async () => {
    const workshop = await openWorkshop()
    const { ben, cleo, machine } = workshop
    const { taskId } = await privateTask(workshop, ben, 'Secret plan')
    await machine.start(ben, { taskId, title: 'Secret step' })
    expect(await ben.query(api.runs.live, {})).toMatchObject([{ title: 'Secret step', task: { title: 'Secret plan' } }])
    // The lookahead rejects the text if Secret occurs anywhere in it, and the rest demands the
    // private mark. Cleo therefore still sees that a run exists, but neither its title nor that of
    // its task.
    expect(JSON.stringify(await cleo.query(api.runs.live, {}))).toMatch(/^(?!.*Secret).*"private":true/)
  })

  it("who asks for control of a private run from its machine's person, who got that without seeing it", async () => {
    const workshop = await openWorkshop()
    const { ana, ben, cleo, machine, machineId } = workshop
    const { taskId } = await privateTask(workshop, cleo, 'Secret plan', [ana])
    const { terminalId, runId } = await machine.start(cleo, { taskId, access: 'drive' })
    // Lowering the limit and raising it again leaves Ben as the driver, though he is not in the
    // private channel. Cleo then opens the access again before Ana asks for control.
    for (const mostOpenAccess of ['suggest', 'drive'] as const)
      await ben.mutation(api.machines.updateSettings, { machineId, mostOpenAccess })
    await cleo.mutation(api.terminals.setAccess, { terminalId, access: 'drive' })
    await ana.mutation(api.terminals.requestWheel, { terminalId })
    expect(await ana.query(api.runs.get, { runId })).toMatchObject({ driver: { name: 'Ben' } })
    // An empty list is the point: Ben holds the wheel, but a request would tell him that Ana is in
    // a conversation he can't see.
    expect(await ben.query(api.runs.wheelRequests, {})).toEqual([])
  })
})

it('an agent whose last key that may drive is revoked gives up its terminals and threads', async () => {
  const { room, ben, machine } = await openWorkshop()
  const { agentId, memberId, keyId } = await addAgentWithKey(room, ben, 'Scout', ['terminals.drive'])
  const other = { agentId, name: 'b', scopes: ['terminals.drive'] satisfies Scope[] }
  const { keyId: otherId } = await ben.mutation(api.agents.createKey, other)
  const { runId, terminalId } = await machine.start(ben, { access: 'open' })
  const thread = await startThread(machine, ben, { access: 'open' })
  await ben.mutation(api.terminals.passWheel, { terminalId, to: memberId })
  await ben.mutation(api.threads.passWheel, { runId: thread.runId, to: memberId })
  // Asks anew on each call, so the same helper shows the drivers after the first and after the
  // second revocation.
  const drivers = () =>
    Promise.all([runId, thread.runId].map(async (id) => (await ben.query(api.runs.get, { runId: id }))?.driver?.name))

  await ben.mutation(api.agents.revokeKey, { keyId })
  // The other key may still drive, so nothing changes yet. Once that one is revoked too, both runs
  // are left without a driver and do not fall back to Ben.
  expect(await drivers()).toEqual(['Scout', 'Scout'])
  await ben.mutation(api.agents.revokeKey, { keyId: otherId })
  expect(await drivers()).toEqual([undefined, undefined])
})
