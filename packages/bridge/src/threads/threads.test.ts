/*
 * Checks how a room's orders act on T3 Code threads, from start to stop, and what the room is told
 * about them. Nearly all tests take a fresh setting from `threadsInProcess`, send orders through
 * `tell` or the link's handler, wait with `told` or `expect.poll`, and then compare what was sent
 * to the room with what the thread heard. Entries in `t3.faults`, keyed by the call they meet,
 * bring about refusals, slow calls and lost answers. The last test works on `ThreadTables` and its
 * file directly.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import type { T3Options } from '../adapters/t3/options'
import { DEFAULT_LIMITS } from '../config'
import { setLimits } from '../sharing/sharing'
import { OWNER, PATIENTLY, TEAMMATE } from '../testing/bridgeInProcess'
import { serveHttp } from '../testing/httpServer'
import { temporaryFolder } from '../testing/temporaryFolder'
import { threadsInProcess } from '../testing/threadsInProcess'
import { ThreadTables } from './tables'

/**
 * A start with the run id `run` gives a thread with this id, and orders may use either name.
 */
const threadRef = 'varlo-room-run'
const source = { kind: 'thread', threadRef }

describe('a start', () => {
  // Each row overrides fields of an otherwise valid start, and then names the reason and detail
  // that the room should get.
  it.each([
    [{ startedBy: TEAMMATE }, 'owner_only', undefined],
    [
      { repo: 'github.com/acme/other' },
      'project_not_registered',
      'No T3 Code project has the repo github.com/acme/other. Add it with t3 project add.',
    ],
    [
      { harness: 'cursor' },
      'harness_disabled',
      "T3 Code's cursor provider isn't ready: cursor is disabled, status disabled.",
    ],
    [
      { harness: 'codex', runtimeMode: 'auto' },
      'mode_unsupported',
      "T3 Code's codex provider can't run in auto. It takes approval-required, full-access.",
    ],
    [{ access: 'all' }, 'launch_failed', 'Invalid access'],
  ])('with %j fails', async (fields, reason, detail) => {
    const { t3, tell, last } = await threadsInProcess()
    await tell('start_thread', { runId: 'run', harness: 'claude-code', startedBy: OWNER, ...fields })
    // `toEqual` passes over undefined properties, so the first row also holds when no detail is
    // sent.
    expect(last('thread_start_failed')).toEqual({ v: 1, type: 'thread_start_failed', runId: 'run', reason, detail })
    expect(t3.threads.size).toBe(0)
  })

  it("finds its project by the repository's other spelling, and stays within the machine's limit", async () => {
    const { bridge, launch, sentOf } = await threadsInProcess()
    // The repository is spelled as an SSH address with capitals, yet has to lead to the same
    // project. `open` is more than the default limits permit, so `suggest` is reported first.
    // Lowering the limit then brings a second report, `watch`, without an order for this thread.
    const { record } = await launch('First line\nSecond', { repo: 'git@GitHub.com:acme/shop.git', access: 'open' })
    expect(record).toMatchObject({ title: 'First line', modelSelection: { instanceId: 'claudeAgent', model: 'new' } })
    await setLimits(bridge, { ...DEFAULT_LIMITS, mostOpenAccess: 'watch' })
    expect(sentOf('thread_access')).toMatchObject([
      { threadRef, access: 'suggest' },
      { threadRef, access: 'watch' },
    ])
  })
})

describe('while T3 Code still launches a thread', () => {
  const send = { threadRef: 'run', from: OWNER, messageId: 'm', text: 'say Hello' }

  // Returns once the thread is bound, which happens before the launch is over, so a test can send
  // its orders in between. The fault is set before the start because the launch has to meet it.
  async function slowLaunch(fields: object = {}, fault: 'lose' | number = 300, timings: T3Options = {}) {
    const setting = await threadsInProcess(() => timings)
    const { t3, link, bridge } = setting
    await expect.poll(() => bridge.threads.picks.list().state, PATIENTLY).toBe('ready')
    t3.faults.set('orchestration.launchThread', fault)
    const order = (type: string, more: object) => link.handler({ v: 1, type, ...more }, true)
    await order('start_thread', { runId: 'run', harness: 'codex', startedBy: OWNER, prompt: 'say Ready', ...fields })
    await setting.told('thread_bound', { runId: 'run' })
    return { ...setting, order }
  }

  it('whoever opens it and writes into it waits for that', async () => {
    const { order, told, conversation } = await slowLaunch()
    await order('watch_thread', { threadRef: 'run' })
    await order('send_thread_message', send)
    await told('thread_message_result', { messageId: 'm', status: 'sent' })
    // The order of the texts is what counts: `say Hello` was written during the launch, but comes
    // after the answer to the first prompt.
    const texts = () => conversation().map(({ text }) => text)
    await expect.poll(texts, PATIENTLY).toEqual(['say Ready', 'Ready', 'say Hello', 'Hello'])
  })

  it('a stop takes along what was written before it', async () => {
    const { t3, order, told, bridge } = await slowLaunch({ prompt: 'wait' })
    await order('send_thread_message', send)
    await order('stop_thread', { threadRef: 'run' })
    await told('thread_message_result', {
      messageId: 'm',
      status: 'failed',
      error: 'It was stopped before it started.',
    })
    // The launch was still under way when the stop came, so the thread is looked up only after the
    // slow work has settled. It exists and heard its prompt, but is interrupted, and the message
    // never reached it.
    await bridge.slowWork.settled()
    const thread = t3.thread(threadRef)
    await expect.poll(() => thread.record.status, PATIENTLY).toBe('interrupted')
    expect(thread.heard).toHaveLength(1)
  })

  it('who may do what changes at once, also for one that waits for its turn', async () => {
    const { bridge, order, told, sentOf } = await slowLaunch()
    // The default limits would lower `drive` to `suggest`, and then the first change of driver
    // below would be refused.
    await setLimits(bridge, { ...DEFAULT_LIMITS, mostOpenAccess: 'drive' })
    const next = { runId: 'next', harness: 'codex', startedBy: OWNER, prompt: 'say Ready', access: 'drive' }
    await order('start_thread', next)
    await order('thread_driver_changed', { threadRef: 'next', driver: TEAMMATE })
    await order('change_thread_access', { threadRef: 'next', access: 'suggest' })
    await order('send_thread_message', { ...send, threadRef: 'next', from: TEAMMATE })
    await told('thread_message_result', { threadRef: 'varlo-room-next', status: 'sent' })
    // TEAMMATE became the driver while access was `drive` and stays so after it drops to
    // `suggest`, which is why their message is sent. A further change of driver is now refused.
    // Exactly one rejection shows that the orders before it were accepted.
    await order('thread_driver_changed', { threadRef: 'next', driver: { memberId: 'cleo', name: 'Cleo' } })
    await told('input_rejected', { reason: 'driver_change_rejected' })
    expect(sentOf('input_rejected')).toHaveLength(1)
  })

  it('it goes out once more when T3 Code is away for longer than other orders wait, and is taken once', async () => {
    const { t3, told, sentOf } = await slowLaunch({}, 300, { readyMs: 1 })
    // With `readyMs` at 1 other orders would give up almost at once, so the launch has to outlast
    // this break on its own terms. One text heard and no failure reported mean that the repeated
    // launch did not run the prompt twice.
    t3.dropSockets()
    await told('run_state_changed', { state: 'done' })
    await expect.poll(() => t3.faults.size, PATIENTLY).toBe(0)
    expect([t3.thread(threadRef).heard.length, sentOf('thread_start_failed')]).toEqual([1, []])
  })

  it('it counts as started once T3 Code shows it at work, though no answer comes', async () => {
    const { order, t3, told, sentOf } = await slowLaunch({}, 'lose')
    // The launch's answer is lost, so this message can go out only if the bridge notices the
    // running thread by other means. The two texts heard are the prompt and this message.
    await order('send_thread_message', send)
    await told('thread_message_result', { status: 'sent' })
    expect([t3.thread(threadRef).heard.length, sentOf('thread_start_failed')]).toEqual([2, []])
  })
})

it('only its driver acts in a thread, under either of its names', async () => {
  const { tell, launch, told, sentOf, last } = await threadsInProcess()
  const thread = await launch('wait', { runtimeMode: 'auto' })
  await told('thread_mode', { runtimeMode: 'auto' })
  const asBen = { threadRef: 'run', from: TEAMMATE }
  // This change is refused as well, so TEAMMATE isn't the driver for any order that follows.
  // Refusals of the first three orders arrive as `input_rejected`, while the one of the message
  // arrives as its own result.
  await tell('thread_driver_changed', { threadRef, driver: TEAMMATE })
  await tell('interrupt_thread', asBen)
  await tell('set_thread_mode', { ...asBen, runtimeMode: 'full-access' })
  await tell('send_thread_message', { ...asBen, messageId: 'm', text: 'run touch no' })
  expect(sentOf('input_rejected').map(({ reason }) => reason)).toEqual([
    'driver_change_rejected',
    'not_driver',
    'not_driver',
  ])
  expect([last('thread_message_result')?.error, thread.heard.length]).toEqual(['not_driver', 1])
  // The same person who was refused `full-access` may set `approval-required`: making a thread
  // stricter doesn't take its driver.
  await tell('set_thread_mode', { ...asBen, runtimeMode: 'approval-required' })
  await told('thread_mode', { runtimeMode: 'approval-required' })
  await tell('interrupt_thread', { threadRef: 'run', from: OWNER })
  await told('run_state_changed', { state: 'stopped' })
})

it('an approval that T3 Code did not take can be answered again, and one that it took only once', async () => {
  const { t3, tell, launch, told, last, sentOf } = await threadsInProcess()
  const { repository } = await launch('ask touch allowed')
  await told('run_state_changed', { prompt: { action: 'touch allowed' } })
  const promptId = last('run_state_changed')?.prompt?.promptId
  const answer = (requestId: string, fields = {}) =>
    tell('answer_prompt', { source, from: OWNER, promptId, answer: 'allow', requestId, ...fields })
  // Only the first answer meets this fault. It ends as `unknown` and leaves the prompt open, as do
  // the answers from a stranger and for an earlier prompt. `good` can therefore still be
  // delivered, after which `late` finds nothing left to answer.
  t3.faults.set('runtime-request.respond', 'refuse')
  await answer('failing')
  await answer('stranger', { from: TEAMMATE })
  await answer('stale', { promptId: 'earlier' })
  // The file appears only when the approved command has run, so it shows whether an answer took
  // effect and not just what was reported.
  expect(existsSync(join(repository.root, 'allowed'))).toBe(false)
  await answer('good')
  await told('run_state_changed', { state: 'done' })
  await answer('late')
  expect(sentOf('thread_approval_result').map(({ status }) => status)).toEqual([
    'unknown',
    'refused',
    'obsolete',
    'delivered',
    'obsolete',
  ])
  expect(existsSync(join(repository.root, 'allowed'))).toBe(true)
})

// The first pair of ids is used as it stands. In the other two, one id that doesn't suit the room
// causes both to be numbered, including ids that would have been fine by themselves.
it.each([
  [
    ['store', 'Which one?'],
    ['store', 'Which one?'],
  ],
  [
    ['Welche Größe?', 'question-1'],
    ['question-1', 'question-2'],
  ],
  [
    ['$price', 'store'],
    ['question-1', 'question-2'],
  ],
])('questions with the ids %j are answered from the room as %j', async (ids, idsInRoom) => {
  const { tell, launch, told, last } = await threadsInProcess()
  const thread = await launch('wait')
  const questions = ids.map((id) => ({ id, question: id }))
  const asked = thread.ask('user_input', { type: 'user_input_request', questions })
  await told('run_state_changed', { prompt: { questions: idsInRoom.map((id) => ({ id })) } })
  const promptId = last('run_state_changed')?.prompt?.promptId
  const numbered = (names: string[]) => Object.fromEntries(names.map((name, index) => [name, `Answer ${index}`]))
  // An answer to a question that wasn't asked is rejected without closing the prompt, so the same
  // `promptId` works again below.
  await tell('answer_question', { threadRef, from: OWNER, promptId, answers: { other: 'No' } })
  expect(last('input_rejected')?.reason).toBe('invalid_answer')
  await tell('answer_question', { threadRef, from: OWNER, promptId, answers: numbered(idsInRoom) })
  // In the second case the room's `question-1` is the first question, though the agent's own
  // `question-1` is the second. The agent must get `Answer 0` for `Welche Größe?` and `Answer 1`
  // for `question-1`, so the way back can't go by equal names.
  expect((await asked).answers).toEqual(numbered(ids))
})

it('a conversation follows a rollback, pages back to its start, and survives half a character', async () => {
  const { t3, tell, launch, told, last, conversation } = await threadsInProcess()
  const thread = await launch('')
  // The first text is 15,999 letters and an emoji, which takes two UTF-16 units. A cut after
  // 16,000 units would fall in the middle of it.
  for (let index = 0; index < 320; index++)
    thread.add({ type: 'reasoning', text: `${'x'.repeat(index ? 0 : 15_999)}😀` })
  await tell('watch_thread', { threadRef: 'run' })
  await told('thread_items', { threadRef, reset: true, older: true, items: { length: 150 } })
  const orders: number[] = []
  // Starts at the oldest item that watching brought and asks for what lies before it, page by
  // page. An empty page leaves `before` undefined and ends the loop.
  for (let [before] = conversation(); before; [before] = last('thread_history_page')?.items ?? []) {
    // The last pages come from the projection.
    if (before.order < 60) t3.behaviour.historyStatus = 500
    // The item's id doubles as the request id, so the wait below can't be satisfied by an earlier
    // page.
    await tell('thread_history', { threadRef, requestId: before.itemId, beforeItemId: before.itemId })
    await told('thread_history_page', { requestId: before.itemId })
    orders.unshift(...(last('thread_history_page')?.items.map(({ order }) => order) ?? []))
  }
  // Of 320 items the watcher got the newest 150, which leaves orders 1 to 170 for the pages. Since
  // older pages are put in front, a gap, a repeat or a wrong order would show here.
  expect(orders).toEqual(Array.from({ length: 170 }, (_, index) => index + 1))

  // 70,000 lines of 10 characters make 700,000, enough for the diff to be cut. The pattern below
  // has no `m` flag, so the cut diff must end with a whole line.
  thread.say(`edit big.txt ${'long line\n'.repeat(70_000)}`)
  await expect.poll(() => conversation().at(-1), PATIENTLY).toMatchObject({ kind: 'checkpoint', turn: 1 })
  await tell('thread_diff_request', { threadRef, requestId: 'diff', turn: 1 })
  await told('thread_diff', { cut: true, diff: expect.stringMatching(/\n\+long line$/) })
  // Undoing the turn takes its items away again, and the last of the 320 is the newest once more.
  thread.rollBack()
  await expect.poll(() => conversation().at(-1)?.order, PATIENTLY).toBe(320)
})

it("a driver's files go with their message, unless the run is stopped while they move", async () => {
  const { t3, tell, launch, told } = await threadsInProcess()
  const thread = await launch('say Ready')
  const url = await serveHttp((_request, response) => response.end('picture'))
  // The size matches what the server returns: `picture` has 7 letters.
  const attachments = [{ name: 'a.png', kind: 'image', mimeType: 'image/png', size: 7, url }]
  const send = (messageId: string) =>
    tell('send_thread_message', { threadRef, from: OWNER, messageId, text: 'say Done', attachments })
  await told('run_state_changed', { state: 'done' })
  await send('first')
  await told('thread_message_result', { messageId: 'first', status: 'sent' })
  expect(thread.heard[1]).toMatchObject({
    messageId: 'varlo-room:first',
    attachments: [{ type: 'image', name: 'a.png' }],
  })
  // The id comes from the message that the thread heard, so this also proves that message and
  // upload belong together.
  expect(String(t3.uploads.get(thread.heard[1]?.attachments[0].id))).toBe('picture')

  await told('run_state_changed', { state: 'done' })
  // Slows the upload, so that the stop arrives while the second message still waits for its file.
  // The thread then has heard only the prompt and the first message.
  t3.faults.set('attachments.createUploadUrl', 300)
  await send('second')
  await tell('stop_thread', { threadRef, requestId: 'stop' })
  await told('thread_message_result', { messageId: 'second', status: 'failed', error: 'run_stopped' })
  expect(thread.heard).toHaveLength(2)
})

describe('while a turn is running', () => {
  // The turn lasts until a file named `go` exists in the repository. Tests end it by writing that
  // file, and needn't guess how long a turn takes.
  const UNTIL_GO = 'run until [ -e go ]; do sleep 0.05; done'
  const send = (messageId: string) => ({ threadRef, from: TEAMMATE, messageId, text: `say ${messageId}` })

  // The order matters: the limit must permit `drive` before the launch asks for it, and the thread
  // must be at `drive` before TEAMMATE can take over. It returns only when the turn is running.
  async function busyThread(fields: object = {}) {
    const setting = await threadsInProcess()
    await setLimits(setting.bridge, { ...DEFAULT_LIMITS, mostOpenAccess: 'drive' })
    const thread = await setting.launch(UNTIL_GO, { access: 'drive', ...fields })
    await setting.tell('thread_driver_changed', { threadRef, driver: TEAMMATE })
    await setting.told('run_state_changed', { state: 'working' })
    return { ...setting, thread, endTurn: () => writeFileSync(join(thread.repository.root, 'go'), '') }
  }

  // A row gives the order sent while both messages wait, the outcome of each, and how many texts
  // the thread hears in all. The opening prompt counts, so 1 means that neither message got
  // through.
  it.each([
    ['their writer still drives', undefined, ['sent', 'sent'], 3],
    ['their writer was removed', 'thread_driver_changed', ['not_driver', 'not_driver'], 1],
    ['the run was stopped', 'stop_thread', ['run_stopped', 'run_stopped'], 1],
  ])('messages wait here for its end: %s', async (_when, happens, outcomes, heard) => {
    const { tell, thread, endTurn, sentOf } = await busyThread()
    await tell('send_thread_message', send('one'))
    await tell('send_thread_message', send('two'))
    // Checked before anything else happens: nothing was passed on, and the room has no result yet,
    // not even a failure.
    expect([thread.heard.length, sentOf('thread_message_result')]).toEqual([1, []])
    if (happens) await tell(happens, { threadRef, driver: OWNER, requestId: 'r' })
    endTurn()
    const results = () => sentOf('thread_message_result').map(({ status, error }) => error ?? status)
    await expect.poll(results, PATIENTLY).toEqual(outcomes)
    expect(thread.heard.map(({ text }) => text)).toEqual([UNTIL_GO, 'say one', 'say two'].slice(0, heard))
  })

  it('what waits begins no work in a thread that was archived meanwhile', async () => {
    const { tell, thread, told } = await busyThread()
    await tell('send_thread_message', send('one'))
    // The turn isn't ended here, so it is the archiving itself that makes the waiting message
    // fail.
    thread.change({ archivedAt: new Date().toISOString() })
    await told('thread_message_result', { messageId: 'one', status: 'failed' })
    expect(thread.heard).toHaveLength(1)
  })

  it('the next message waits, also right after a change of mode', async () => {
    const { link, launch, told, sentOf } = await threadsInProcess()
    const thread = await launch('say Ready')
    await told('run_state_changed', { state: 'done' })
    const from = OWNER
    // The three orders are handed over one right after another, without waiting for an outcome.
    // The second message thus arrives before T3 Code has reported the first one's turn, and must
    // wait all the same.
    await Promise.all([
      link.handler({ v: 1, type: 'set_thread_mode', threadRef, from, runtimeMode: 'auto' }, true),
      link.handler({ v: 1, type: 'send_thread_message', ...send('one'), from, text: UNTIL_GO }, true),
      link.handler({ v: 1, type: 'send_thread_message', ...send('two'), from }, true),
    ])
    await told('run_state_changed', { state: 'working' })
    await told('thread_mode', { runtimeMode: 'auto' })
    // `two` can't have slipped through unnoticed, as the first turn is held open until `go` is
    // written.
    expect(sentOf('thread_message_result')).toMatchObject([{ messageId: 'one', status: 'sent' }])
    writeFileSync(join(thread.repository.root, 'go'), '')
    await told('thread_message_result', { messageId: 'two', status: 'sent' })
  })

  it("what people wrote to an agent that can't take it yet goes back to the room, which is asked anew", async () => {
    const { link, tell, thread, endTurn, sentOf } = await busyThread({ harness: 'codex' })
    const from = { name: 'Ben', kind: 'person' }
    const about = {
      deliveryId: 'd',
      messageId: 'm',
      place: '#a',
      from,
      accountable: { name: 'Ben' },
      fromDriver: false,
    }
    // Each claim takes the next text, and claims after that come back empty. The first is released
    // because the turn is still running. Once it ends, the bridge has to claim again and gets
    // `Hi`; had it kept the first text, that would be heard instead.
    const texts = ['Hi from someone removed since', 'Hi']
    link.claimRunMessages = async () => {
      const text = texts.shift()
      return { claimId: text ?? '', deliveries: text ? [{ ...about, text }] : [], more: false }
    }
    await tell('run_messages_waiting', { source })
    await expect.poll(() => sentOf('run_message_result'), PATIENTLY).toMatchObject([{ status: 'released' }])
    expect(thread.heard).toHaveLength(1)
    endTurn()
    await expect.poll(() => thread.heard.length, PATIENTLY).toBe(2)
    expect(thread.heard[1]?.text).toMatch(/> Hi$/m)
  })
})

it('room messages wait again when T3 Code refuses them, and are unsure when its answer is lost', async () => {
  const { t3, link, tell, launch, told, sentOf } = await threadsInProcess()
  const thread = await launch('wait then wait')
  // Waits until the agent can hear messages during a turn; otherwise the second delivery couldn't
  // be reported as `mid_task`.
  await told('run_hearing', { hearing: 'mid_task' })
  const from = { name: 'Ben', kind: 'person' }
  const delivery = {
    deliveryId: 'd',
    messageId: 'm',
    place: '#a',
    from,
    accountable: { name: 'Ben' },
    fromDriver: false,
    text: 'Hi',
  }
  // Claim 1 is refused and released, claim 2 is delivered, claim 3 loses its answer and claim 4 is
  // empty, which ends the round. `more` on claim 2 announces that another is waiting.
  let claims = 0
  link.claimRunMessages = async () => ({
    claimId: `c${++claims}`,
    deliveries: claims < 4 ? [delivery] : [],
    more: claims === 2,
  })
  t3.faults.set('message.dispatch', 'refuse')
  // Set only when the second claim's message has been heard, so that this one is still answered
  // and the next one isn't.
  thread.once('heard', () => t3.faults.set('message.dispatch', 'lose'))
  // The third text is that of claim 3, after the prompt and claim 2. The thread has heard it, but
  // the connection drops before an answer, so the outcome is `unsure` and not `released`.
  thread.on('heard', () => thread.heard.length === 3 && t3.dropSockets())
  await tell('run_messages_waiting', { source })
  await expect.poll(() => claims, PATIENTLY).toBe(4)
  expect(sentOf('run_message_result').map(({ status, how }) => [status, how])).toEqual([
    ['released', undefined],
    ['delivered', 'mid_task'],
    ['unsure', undefined],
  ])
})

describe('a thread of the person', () => {
  // This thread begins in T3 Code and not by an order from the room, so nothing about it may be
  // sent until it is picked. `share` starts from the current list, which carries the revision that
  // a request must match, and `fields` can override it.
  async function withOwnThread() {
    const setting = await threadsInProcess()
    const { picks } = setting.bridge.threads
    const thread = setting.t3.addThread('Secret plan', { id: 'own' })
    thread.say('wait')
    await expect.poll(() => picks.list().threads[0]?.state, PATIENTLY).toBe('working')
    const share = (threads: string[], fields = {}) => picks.share({ ...picks.list(), threads, ...fields })
    return { ...setting, thread, share }
  }

  it('stays out of reach until it is picked, and again once it is not', async () => {
    const { link, tell, told, share, thread, conversation } = await withOwnThread()
    const own = { threadRef: 'own', from: OWNER }
    await tell('watch_thread', own)
    await tell('send_thread_message', { ...own, messageId: 'm', text: 'run touch no' })
    await tell('stop_thread', { ...own, requestId: 's' })
    await tell('thread_diff_request', { ...own, requestId: 'd', turn: 1 })
    await told('thread_diff', { error: "This T3 Code thread isn't shared from its machine." })
    // It heard only its own `wait` and still runs, so neither the message nor the stop reached it.
    expect([thread.heard.length, thread.record.status, conversation()]).toEqual([1, 'running', []])
    expect(JSON.stringify(link.sent)).not.toContain('Secret plan')

    // An outdated revision or one unknown id fails the whole request. The next share gets revision
    // 1, so the failed ones counted for nothing.
    await expect(share(['own'], { revision: 5 })).rejects.toThrow('changed meanwhile')
    await expect(share(['own', 'unheard-of'])).rejects.toThrow("isn't in T3 Code's list")
    expect(await share(['own'])).toMatchObject({ revision: 1, threads: [{ project: 'shop', shared: true }] })
    await told('thread_items', { reset: true })
    await share([])
    await told('thread_closed', { threadRef: 'own' })
    thread.say('say More')
    // Waiting for the turn to finish makes sure there was something new to tell before the check
    // that none of it was sent.
    await expect.poll(() => thread.record.status, PATIENTLY).toBe('completed')
    expect(JSON.stringify(link.sent)).not.toContain('More')
  })

  it('is private at once when the save of that choice fails', async () => {
    const { t3SharingFile, share, told } = await withOwnThread()
    await share(['own'])
    // A folder in the file's place makes each save fail from here on. Withdrawing a thread takes
    // effect regardless, whereas sharing one is given up when it can't be saved.
    rmSync(t3SharingFile)
    mkdirSync(t3SharingFile)
    await expect(share([])).rejects.toThrow('Threads you stopped sharing are private now')
    await told('thread_closed', { threadRef: 'own' })
    await expect(share(['own'])).rejects.toThrow('Nothing new is shared.')
  })

  it.each([
    ['archivedAt', 'done'],
    ['deletedAt', 'stopped'],
  ])('with %s ends as %s, and stays picked', async (field, state) => {
    const { bridge, thread, share, told, last } = await withOwnThread()
    await share(['own'])
    thread.change({ [field]: new Date().toISOString() })
    await told('thread_closed', { threadRef: 'own' })
    expect(last('run_state_changed')?.state).toBe(state)
    // The pick outlives the thread's place in T3 Code's list, and its saved title and project
    // still tell the person which one is missing.
    expect(bridge.threads.picks.list().missing).toEqual([{ id: 'own', title: 'Secret plan', project: 'shop' }])
  })

  it('is withdrawn when T3 Code comes back as another environment', async () => {
    const { t3, bridge, share, told } = await withOwnThread()
    await share(['own'])
    // Changed before the connection drops, so that the bridge finds the new environment when it
    // reconnects. The old pick then counts under `otherEnvironment`, and the thread with the same
    // id isn't shared.
    t3.config.environment.environmentId = 'environment-2'
    t3.dropSockets()
    await told('thread_closed', { threadRef: 'own' })
    await expect
      .poll(() => bridge.threads.picks.list(), PATIENTLY)
      .toMatchObject({ otherEnvironment: 1, threads: [{ shared: false }] })
  })
})

it('threads.json holds the last of many overlapping saves, and only for its own pairing', async () => {
  const file = join(temporaryFolder(), 'threads.json')
  const tablesOf = (machineId: string) => new ThreadTables({ limits: DEFAULT_LIMITS }, file, { machineId })
  // The names shrink from 9,900 letters to none, so each save is shorter than the one before. If
  // writes overlapped, the rest of a longer one could remain in the file and break the parsing
  // below.
  const tables = tablesOf('machine')
  const saves = Array.from({ length: 100 }, (_, index) =>
    tables.setDriver('t', { memberId: `${index}`, name: 'x'.repeat(9_900 - 100 * index) }),
  )
  await Promise.all([...saves, tables.setAccess('t', 'open')])
  expect(JSON.parse(readFileSync(file, 'utf8')).access).toEqual({ t: 'open' })
  const loaded = tablesOf('machine')
  await loaded.load()
  // The file holds `open` as it was set, but loading lowers it to what the machine's limits
  // permit, here `suggest`. The driver is the one of the last call, number 99.
  expect([loaded.driverOf('t'), loaded.access.get('t')]).toEqual(['99', 'suggest'])
  // Loading for another machine's pairing takes nothing over and removes the file.
  await tablesOf('another').load()
  expect(existsSync(file)).toBe(false)
})
