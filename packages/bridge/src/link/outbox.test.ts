import { setImmediate } from 'node:timers/promises'
import { ConvexError } from 'convex/values'
import { expect, it, onTestFinished, vi } from 'vitest'
import { DEFAULT_LIMITS } from '../config'
import { RunKeys } from '../runMessages/runKeys'
import { SharingState } from '../sharing/sharingState'
import { Outbox, type Outgoing } from './outbox'

const source = { kind: 'thread', threadRef: 't' } as const
const output = { type: 'terminal_output', terminalId: 't', seq: 1, data: 'x' } as const
const ended = { type: 'terminal_ended', terminalId: 't' } as const
const hearing = { type: 'run_hearing', source, hearing: 'none' } as const
const facts = { hostname: '', os: '', bridgeVersion: '', tools: [], limits: DEFAULT_LIMITS }
const registration = { type: 'register_machine', ...facts } as const
const refusal = (code: string) => new ConvexError({ code, message: 'No.' })

function openOutbox(answer: (message: Outgoing) => unknown = () => null) {
  const sent: Outgoing[] = []
  const sharing = new SharingState()
  const [onUnlinked, onRefused, onStalled] = [vi.fn(), vi.fn(), vi.fn()]
  const send = async (message: Outgoing) => sent.push(message) && answer(message)
  const outbox = new Outbox({ link: { send }, sharing, runKeys: new RunKeys(), onUnlinked, onRefused, onStalled })
  onTestFinished(() => outbox.close())
  return { outbox, sent, sharing, onUnlinked, onRefused, onStalled }
}

async function registered(answer?: (message: Outgoing) => unknown) {
  const open = openOutbox(answer)
  await open.outbox.emit(registration)
  open.sent.length = 0
  return open
}

it('lets nothing out before the registration, and judges each message at its turn by what the room has named', async () => {
  const { outbox, sent } = openOutbox(({ type }) => (type === 'terminal_size' ? null : { features: ['run_messages'] }))
  void outbox.emit(hearing)
  void outbox.emit(ended)
  void outbox.emit({ type: 'thread_closed', threadRef: 't' })
  await outbox.emit(registration)
  await outbox.sent()
  expect(sent.map(({ type }) => type)).toEqual(['register_machine', 'run_hearing', 'terminal_ended'])
})

it('gives an approval an id, marks what is hard to undo, and keeps questions from a room that would refuse them', async () => {
  const { outbox, sent } = await registered()
  const waiting = { type: 'run_state_changed', source, state: 'waiting' } as const
  await outbox.emit({ ...waiting, prompt: { kind: 'approval', text: 'May I?' } })
  await outbox.emit({ ...waiting, prompt: { kind: 'approval', text: 'May I?', action: 'rm x', promptId: 'a' } })
  await outbox.emit({ ...waiting, prompt: { kind: 'question', text: 'Which?', questions: [], promptId: 'p' } })
  expect(sent.map((message) => 'prompt' in message && message.prompt)).toEqual([
    { kind: 'approval', text: 'May I?', promptId: expect.any(String) },
    { kind: 'approval', text: 'May I?', action: 'rm x', promptId: 'a', hardToUndo: true },
    { kind: 'question', text: 'Which?' },
  ])
})

it('lets no content out that was still waiting when sharing stopped', async () => {
  const { outbox, sent, sharing } = await registered(() => ({ features: ['thread_view'] }))
  const request = { threadRef: 't', requestId: 'r' }
  const items = [{ itemId: 'i', order: 1, kind: 'notice' as const }]
  void outbox.emit(ended)
  void outbox.emit(output)
  void outbox.emit({ type: 'thread_closed', threadRef: 't' })
  void outbox.emit({ type: 'thread_history_page', ...request, items, older: true })
  void outbox.emit({ type: 'thread_diff', ...request, diff: '+x', cut: true })
  sharing.stop('zozu')
  await outbox.sent()
  expect(sent).toEqual([
    { v: 1, ...ended },
    { v: 1, type: 'thread_history_page', ...request, items: [], older: false, error: 'sharing_stopped' },
    { v: 1, type: 'thread_diff', ...request, error: 'sharing_stopped' },
  ])
})

it("keeps each terminal's order, and lets what someone waits for pass the bulk of the others", async () => {
  const answers: (() => void)[] = []
  const { outbox, sent } = await registered(({ type }) =>
    type === 'register_machine' ? null : new Promise<void>((resolve) => answers.push(resolve)),
  )
  const print = (terminalId: string, seq: number) => outbox.emit({ ...output, terminalId, seq }, { isPressing: false })
  for (const terminalId of ['a', 'b', 'c', 'd', 'e', 'f']) for (const seq of [1, 2]) void print(terminalId, seq)
  void outbox.emit({ ...ended, terminalId: 'f' })
  void outbox.emit({ ...ended, terminalId: 'new' })
  do {
    answers.shift()?.()
    await setImmediate()
  } while (answers.length > 0)
  const order = sent.map(
    (message) => `${'terminalId' in message && message.terminalId}${'seq' in message ? message.seq : '.'}`,
  )
  expect(order.join(' ')).toBe('a1 b1 c1 d1 f1 new. e1 a2 b2 c2 f2 d2 e2 f.')
})

it('tries a failed send again, in its order, until the room takes it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const faults = [new Error('It timed out.'), ...Array(20).fill(refusal('internal'))]
  const { outbox, sent, sharing, onRefused } = await registered(({ type }) => {
    const fault = type === 'terminal_output' && faults.shift()
    if (fault) throw fault
  })
  void outbox.emit(output)
  void outbox.emit(ended)
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  expect(sent.slice(-3).map(({ type }) => type)).toEqual(['terminal_output', 'terminal_output', 'terminal_ended'])
  expect([sent.length, sharing.isOn, onRefused.mock.calls]).toEqual([23, true, []])
})

it('says once that the room keeps failing, whatever waits for it, and again the next time', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  let isFull = false
  const fault = refusal('internal')
  const { outbox, onStalled } = await registered(() => {
    if (isFull) throw fault
  })
  const failFor = async (minutes: number) => {
    isFull = true
    for (const terminalId of ['a', 'b']) void outbox.emit({ ...output, terminalId })
    await vi.advanceTimersByTimeAsync(minutes * 60_000)
    isFull = false
    await vi.advanceTimersByTimeAsync(10_000)
    return onStalled.mock.calls.length
  }
  expect([await failFor(0.5), await failFor(60), await failFor(60)]).toEqual([0, 1, 2])
  expect(onStalled).toHaveBeenLastCalledWith({ v: 1, ...output, terminalId: 'a' }, fault)
})

it.each([
  ['at its third refusal', refusal('invalid'), 3],
  ['when it alone keeps failing', new Error('A bug of the room.'), 12],
])('drops a message %s', async (_when, fault, tries) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { outbox, sent, onRefused } = await registered(({ type }) => {
    if (type === 'terminal_output') throw fault
  })
  void outbox.emit(output)
  void outbox.emit(ended)
  void outbox.emit(hearing)
  void outbox.emit({ type: 'limits_changed', limits: DEFAULT_LIMITS })
  await vi.advanceTimersByTimeAsync(5 * 60_000)
  expect(sent.filter(({ type }) => type === 'terminal_output')).toHaveLength(tries)
  expect(sent.at(-1)).toMatchObject(ended)
  expect(onRefused).toHaveBeenCalledExactlyOnceWith({ v: 1, ...output }, fault)
})

it.each([
  ['it no longer knows the bridge', 'terminal_output', 'unauthenticated'],
  ['it refuses the registration', 'register_machine', 'invalid'],
])('sends nothing more to a room once %s, and stops the sharing for good', async (_why, refused, code) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { outbox, sent, sharing, onUnlinked } = openOutbox(({ type }) => {
    if (type === refused) throw refusal(code)
  })
  const results = Promise.allSettled([registration, output, ended].map((message) => outbox.emit(message)))
  await vi.advanceTimersByTimeAsync(60_000)
  expect((await results).at(-1)).toMatchObject({ status: 'rejected', reason: { data: { code } } })
  sharing.resume()
  expect([sent.at(-1)?.type, sharing.isOn]).toEqual([refused, false])
  expect(onUnlinked).toHaveBeenCalledOnce()
})
