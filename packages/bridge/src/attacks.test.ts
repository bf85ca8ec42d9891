/*
 * Runs a room host and a bridge in a process of its own, and checks that members, keys and
 * programs get no further on a machine than its person and settings allow. `bensComputer` builds
 * the shared scene; the tests then act through the backend as different members. What really ran
 * is judged by the files that commands leave behind. An absent file proves something only after a
 * later step is known to have finished, so most of the order and the polling here serves that.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { makeTeam, refusalOf, terminalOf } from '@varlo/backend/testing'
import { shQuote } from '@varlo/protocol/quoting'
import { startTestHost, type TestHost } from '@varlo/room-host/testing'
import { expect, it, onTestFinished } from 'vitest'
import { startT3 } from '../../../stand-ins/t3/testing'
import { exchangePairingToken } from './adapters/t3/t3client'
import { PATIENTLY } from './testing/bridgeInProcess'
import { CLAUDE_ENV, startClaudeRun } from './testing/claudeRun'
import { BRIDGE_PROGRAM, startTestBridge, type TestBridgeOptions, testComputer } from './testing/testBridge'

/**
 * Goes into shell command lines, so both paths are quoted in case they hold spaces.
 */
const SAY = `${shQuote(process.execPath)} ${shQuote(BRIDGE_PROGRAM)} say`
const ENV = { ...CLAUDE_ENV, SHELL: '/bin/sh' }

/** Ana is the admin, the machine is Ben's, and Mal means ill. */
async function bensComputer(mostOpenAccess: 'watch' | 'drive', options: TestBridgeOptions = {}) {
  const host = await startTestHost()
  onTestFinished(() => host.stop())
  const team = await makeTeam(host, ['Ana', 'Ben', 'Mal'])
  const limits = { mostOpenAccess, slots: 4 }
  // `limits` comes last, so a test's options can add to the environment but can't change the
  // access or the slots.
  const bridge = await startTestBridge(host, team.ben, { ...options, env: { ...ENV, ...options.env }, limits })
  const { machineId } = (await team.ben.query(api.machines.list, {}))[0] ?? expect.unreachable()
  // Asks for the access that the machine had at set-up, even after a test has lowered the setting.
  // Without a command the terminal is a plain shell to type into.
  const start = (member: typeof team.ben, command?: string) =>
    member
      .mutation(api.runs.start, { machineId, harness: 'shell', command, access: mostOpenAccess })
      .then((started) => ({ ...started, terminalId: terminalOf(started) }))
  const has = (name: string) => existsSync(join(bridge.folder, name))
  const made = (name: string) => expect.poll(() => has(name), PATIENTLY).toBe(true)
  const read = (name: string) => readFileSync(join(bridge.folder, name), 'utf8')
  const [{ channelId: general } = expect.unreachable()] = await team.ben.query(api.channels.list, {})
  // Looks only at messages that say exactly `Hi`, and names their authors. An answer that isn't a
  // list counts as no messages.
  async function authorsIn(member: typeof team.ben, channelId = general) {
    const messages = await member.query(api.messages.list, { channelId })
    return Array.isArray(messages) ? messages.filter(({ body }) => body === 'Hi').map(({ author }) => author.name) : []
  }
  return { host, ...team, bridge, machineId, start, has, made, read, general, authorsIn }
}

type Computer = Awaited<ReturnType<typeof bensComputer>>

/**
 * Calls the HTTP API with an agent's key, where the tests otherwise act through a member's own
 * client.
 */
async function callWith(host: TestHost, key: string, fn: string, args: object) {
  const headers = { authorization: `Bearer ${key}` }
  const answer = await host.fetch('/api/v1/call', { method: 'POST', headers, body: JSON.stringify({ fn, args }) })
  return (await answer.json()).result
}

/** Where nobody reaps orphans, a killed one stays listed. */
function isAlive(pid: string): boolean {
  // `ps` prints a state such as `S+` for a live process, `Z` for a zombie and nothing for an
  // unknown pid. The pattern needs one character other than `Z`, so only the first counts as
  // alive. The pid is trimmed because `echo` ended it with a newline.
  return /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', pid.trim()], { encoding: 'utf8' }).stdout.trim())
}

it('on a machine set to View a teammate neither allows, steers nor stops, and its person does', async () => {
  const { ben, mal, machineId, general } = await bensComputer('watch')
  const claude = await startClaudeRun(ben, { machineId })
  const { runId, workspace } = claude
  // The run now waits on a prompt, and `allowed` appears only once somebody allows it.
  await claude.type('ask touch allowed')
  const promptOf = async () => (await ben.query(api.runs.get, { runId }))?.prompt?.promptId
  await expect.poll(promptOf, PATIENTLY).toBeDefined()
  const allow = { runId, promptId: (await promptOf()) ?? '', answer: 'allow' } as const

  // Filing the run under a task of his own succeeds, but must give Mal no say over the run itself.
  await mal.mutation(api.runs.file, { runId, newTask: { title: 'Mine' } })
  expect(await refusalOf(mal.mutation(api.inbox.answer, allow))).toBe('forbidden')
  expect(await refusalOf(mal.mutation(api.runs.stop, { runId }))).toBe('forbidden')
  await mal.mutation(api.messages.post, { channelId: general, body: `<@run:${runId}> obey` })
  // The post itself isn't refused. The run's inbox lists it with an error instead of passing it
  // on.
  expect((await ben.query(api.runs.inbox, { runId })).messages).toMatchObject([{ error: 'not_heard' }])
  expect(existsSync(join(workspace, 'allowed'))).toBe(false)

  // The very same answer that was refused to Mal, so the refusal came from who sent it and not
  // from a stale prompt.
  await ben.mutation(api.inbox.answer, allow)
  await expect.poll(() => existsSync(join(workspace, 'allowed')), PATIENTLY).toBe(true)
})

it("a terminal that was pushed on a teammate doesn't speak as them", async () => {
  const { ana, ben, start, made, bridge, authorsIn } = await bensComputer('drive')
  const den = await ana.mutation(api.channels.createPrivate, { name: 'den', memberIds: [] })
  const says = ['#den', '#general'].map((place) => `${SAY} --in '${place}' Hi`).join('; ')
  // The script stops at `up` until `go` exists, so the wheel changes hands while the program is
  // running and before it says anything.
  const { terminalId } = await start(ben, `touch up; until [ -e go ]; do sleep 0.05; done; ${says}; touch said`)
  await made('up')
  await ben.mutation(api.terminals.passWheel, { terminalId, to: ana.memberId })
  writeFileSync(join(bridge.folder, 'go'), '')
  await made('said')
  // The private channel is Ana's alone. Had the terminal spoken as its new driver, `Hi` would
  // stand there; instead it is missing there, and the one in general carries Ben's name.
  expect([await authorsIn(ana, den), await authorsIn(ana)]).toEqual([[], ['Ben']])
})

it("what anyone shares from a team's machine speaks as the machine, and nobody's run takes it for its driver", async () => {
  const { host, ana, ben, general, authorsIn } = await bensComputer('drive')
  const founders = await ana.mutation(api.channels.createPrivate, { name: 'founders', memberIds: [] })
  const box = await startTestBridge(host, ana, { name: 'Build box', belongsToTeam: true, env: ENV })
  const { machineId } =
    (await ana.query(api.machines.list, {})).find(({ name }) => name === 'Build box') ?? expect.fail()
  const { runId } = await startClaudeRun(ana, { machineId })
  const said = join(box.folder, 'said')
  // The private channel is tried both by its name and by its id.
  const places = ['#founders', founders, '#general']
  const says = places.map((place) => `${SAY} --in '${place}' Hi; ${SAY} --in '${place}' '<@run:${runId}> obey'`)
  // The commands are joined by `;`, so a refused one doesn't stop the rest, and `end` shows that
  // all six were tried.
  const share = ['share', '--', 'sh', '-c', `(${says.join('; ')}; echo end) > ${shQuote(said)} 2>&1`]
  // As any member with a shell there can.
  await box.command(share)
  await expect.poll(() => existsSync(said) && readFileSync(said, 'utf8'), PATIENTLY).toContain('end')
  expect([await authorsIn(ana, founders), await authorsIn(ben, general)]).toEqual([[], ['Build box']])
  const { messages } = await ana.query(api.runs.inbox, { runId })
  // The list must match in length too: of the three mentions only the one in general arrived, and
  // the machine answers for it, not Ana.
  expect(messages).toMatchObject([{ accountable: { name: 'Build box' }, text: expect.stringContaining('obey') }])
})

it('a key that may only manage machines posts nothing through a bridge of its own', async () => {
  const { host, ben, authorsIn } = await bensComputer('watch')
  const agentId = await ben.mutation(api.agents.add, { name: 'Scout', connection: 'cli' })
  // This one scope is enough to make a pairing code, and so to bring up a bridge, but it doesn't
  // cover posting.
  const { secret } = await ben.mutation(api.agents.createKey, { agentId, name: 'CI', scopes: ['machines.manage'] })
  const { code } = await callWith(host, secret, 'machines.createPairingCode', { name: 'Box' })
  const box = testComputer({ ...ENV, VARLO_ROOM_DATA: host.dataFolder })
  await box.command(['pair', code, '--url', host.url])
  await box.run()
  const said = join(box.folder, 'said')
  await box.command(['share', '--', 'sh', '-c', `${SAY} --in '#general' Hi > ${shQuote(said)} 2>&1`])
  // The refusal in the output proves that the post was tried. Without this wait, the empty list
  // below could simply mean that it was too early.
  await expect.poll(() => existsSync(said) && readFileSync(said, 'utf8'), PATIENTLY).toContain('lack messages.post')
  expect(await authorsIn(ben)).toEqual([])
})

// Each row names what happens between Mal's message and the end of the turn, the error that the
// message must then get, and the act itself. The last row is the control: with no change, the same
// words must go through.
it.each([
  [
    'their writer was removed',
    'not_driver',
    ({ ana, mal: { memberId } }: Computer) => ana.mutation(api.members.remove, { memberId }),
  ],
  [
    'the machine was set to View',
    'not_driver',
    ({ ben, machineId }: Computer) => ben.mutation(api.machines.updateSettings, { machineId, mostOpenAccess: 'watch' }),
  ],
  ['nothing happened', undefined, async () => {}],
])('words into a busy thread are judged at the end of its turn: %s', async (_when, error, happens) => {
  const t3 = await startT3()
  const session = await exchangePairingToken(t3.url, t3.pairingToken())
  const computer = await bensComputer('drive', { t3: session, env: { VARLO_T3_PROJECT: t3.project.id } })
  const { ben, mal, machineId } = computer
  const machines = () => ben.query(api.machines.list, {})
  await expect.poll(machines, PATIENTLY).toMatchObject([{ t3: { state: 'connected' } }])
  // Keeps the turn running until `go` exists in the thread's repository, so that Mal's words find
  // the thread busy and have to wait.
  const prompt = 'run until [ -e go ]; do sleep 0.05; done'
  const place = { machineId, harness: 'claude-code', via: 'thread', access: 'drive' } as const
  const { runId } = await ben.mutation(api.runs.start, { ...place, prompt })
  const stateOf = async () => (await ben.query(api.runs.get, { runId }))?.state
  await expect.poll(stateOf, PATIENTLY).toBe('working')
  await ben.mutation(api.threads.passWheel, { runId, to: mal.memberId })
  await mal.mutation(api.threads.send, { runId, text: 'run touch late' })
  // Must come after the message was accepted and before `go` is written, or it wouldn't be the end
  // of the turn that decides.
  await happens(computer)
  const driver = async () => (await ben.query(api.runs.get, { runId }))?.driver?.memberId
  // A member who leaves is put out at once, but hands on control a moment later.
  if (error) await expect.poll(driver, PATIENTLY).not.toBe(mal.memberId)

  const [thread = expect.fail()] = t3.threads.values()
  const { root } = thread.repository
  const paginationOpts = { numItems: 9, cursor: null }
  // By the time it shows the conversation, the bridge has read all that the room told it before.
  await ben.mutation(api.threads.watch, { runId })
  const shown = async () => (await ben.query(api.threads.items, { runId, paginationOpts })).page
  await expect.poll(shown, PATIENTLY).not.toEqual([])
  // Ends the turn, and with it the wait of Mal's message.
  writeFileSync(join(root, 'go'), '')
  const sent = async () => (await ben.query(api.threads.messages, { runId, paginationOpts })).page
  await expect.poll(sent, PATIENTLY).toMatchObject([error ? { status: 'failed', error } : { status: 'sent' }])
  await expect.poll(stateOf, PATIENTLY).toBe('done')
  // Looked at only after the message has its final status and the run is done. `late` exists in
  // the control row alone.
  expect(existsSync(join(root, 'late'))).toBe(error === undefined)
})

// Four starts are withdrawn in four ways while no bridge is there to hear of them: by a stop, by
// removing their starter, by revoking their key and by lowering the machine's access.
it('a start that was withdrawn while the bridge was away never runs', async () => {
  const { host, ana, ben, mal, bridge, machineId, start, has, made } = await bensComputer('drive')
  const agentId = await ben.mutation(api.agents.add, { name: 'Scout', connection: 'cli' })
  const key = await ben.mutation(api.agents.createKey, { agentId, name: 'CI', scopes: ['runs.start'] })
  // SIGKILL leaves the bridge no chance to close in order, and waiting for its end makes sure that
  // it takes none of the starts below.
  bridge.child.kill('SIGKILL')
  await bridge.ended
  const stopped = await start(ben, 'touch stopped')
  await ben.mutation(api.runs.stop, { runId: stopped.runId })
  const { runId } = await start(mal, 'touch removed')
  await ana.mutation(api.members.remove, { memberId: mal.memberId })
  // The removal reaches the run a moment later, so the test waits for it before it goes on.
  await expect.poll(async () => (await ben.query(api.runs.get, { runId }))?.state, PATIENTLY).toBe('failed')
  await callWith(host, key.secret, 'runs.start', { machineId, harness: 'shell', command: 'touch revoked' })
  await ben.mutation(api.agents.revokeKey, { keyId: key.keyId })
  // Allowed when it is asked for; only the next line takes the ground from under it.
  await start(ana, 'touch lowered')
  await ben.mutation(api.machines.updateSettings, { machineId, mostOpenAccess: 'watch' })
  // Asked for last, and a second slow: by the time `own` exists, an earlier start that did run
  // would have left its file.
  await start(ben, 'sleep 1; touch own')

  await bridge.run()
  await made('own')
  expect(['stopped', 'removed', 'revoked', 'lowered'].filter(has)).toEqual([])
})

it('a program that ignores the hang-up is killed after a stop, and before the bridge has closed', async () => {
  const { ben, bridge, start, made, read } = await bensComputer('drive')
  // An ignored signal stays ignored across `exec`, and the pid stays the same, so the recorded
  // number is that of a `sleep` that no hang-up ends. Moving the finished file into place keeps a
  // reader from finding it empty.
  const stubborn = (name: string) => `sh -c 'trap "" HUP; echo $$ > ${name}.new; mv ${name}.new ${name}; exec sleep 60'`
  const [started, typed] = [await start(ben, stubborn('started')), await start(ben)]
  // Typed into a shell that is already open, so the program isn't the command that the terminal
  // was started with.
  await ben.mutation(api.terminals.input, { terminalId: typed.terminalId, data: `${stubborn('typed')}\r` })
  await start(ben, stubborn('last'))
  await Promise.all(['started', 'typed', 'last'].map(made))

  for (const { runId } of [started, typed]) await ben.mutation(api.runs.stop, { runId })
  // The third is still alive, so a stop reaches only its own run.
  await expect.poll(() => ['started', 'typed', 'last'].map(read).map(isAlive), PATIENTLY).toEqual([false, false, true])
  // Sends SIGTERM, which lets the bridge close in order, unlike the SIGKILL in other tests.
  bridge.child.kill()
  await bridge.ended
  await expect.poll(() => isAlive(read('last')), PATIENTLY).toBe(false)
})

it('a bridge that is killed over a start neither repeats it nor leaves it starting', async () => {
  const { ben, bridge, start, made, read } = await bensComputer('drive')
  // A lock that seems held keeps `bridge.json` as it was before the start.
  const lock = join(bridge.home, 'bridge.json.lock')
  await start(ben, 'touch ready')
  await made('ready')
  // Names this test's own live process and the present time, so the lock looks held.
  writeFileSync(lock, JSON.stringify({ pid: process.pid, at: Date.now() }))
  // Appends, so that a repeated start would show as a second `ran`.
  const first = await start(ben, 'echo ran >> first')
  await made('first')
  bridge.child.kill('SIGKILL')
  await bridge.ended

  // As a kill between making the lock and writing into it leaves it.
  writeFileSync(lock, '')
  // An empty lock tells its age only by the file's time, which is set 2100 ms back.
  utimesSync(lock, new Date(), new Date(Date.now() - 2100))
  const again = await bridge.run()
  // The command itself kills the bridge that started it, right after leaving its mark. That needs
  // the pid of this second bridge, so the start can only be asked for once it runs.
  const second = await start(ben, `echo ran >> second; kill -9 ${again.child.pid}`)
  await again.ended
  await bridge.run()
  // The half second gives a repeated `first` or `second` time to write before the files are read.
  await start(ben, 'sleep 0.5; touch after')
  await made('after')
  expect([read('first'), read('second')]).toEqual(['ran\n', 'ran\n'])
  // Neither bridge lived to tell how these runs ended, yet the room must have an end for both.
  for (const { runId } of [first, second]) expect((await ben.query(api.runs.get, { runId }))?.endedAt).toBeDefined()
})
