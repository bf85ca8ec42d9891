import { expect, it, vi } from 'vitest'
import { RunKeys } from '../runMessages/runKeys'
import { SharingState } from '../sharing/sharingState'
import { Outbox, type Outgoing } from './outbox'

const source = { kind: 'thread', threadRef: 't' } as const
const output = { type: 'terminal_output', terminalId: 't', seq: 1, data: 'x' } as const
const ended = { type: 'terminal_ended', terminalId: 't' } as const
const hearing = { type: 'run_hearing', source, hearing: 'none' } as const

function openOutbox(answer: () => unknown) {
  const sent: Outgoing[] = []
  const sharing = new SharingState()
  const onError = vi.fn()
  const send = async (message: Outgoing) => sent.push(message) && answer()
  return { outbox: new Outbox({ send }, sharing, new RunKeys(), onError), sent, sharing, onError }
}

it('judges each message at its turn, by the features that the room has named until then', async () => {
  const answers = [null, { features: ['run_messages', 'bridge_features'] }]
  const { outbox, sent } = openOutbox(() => (answers.length > 1 ? answers.shift() : answers[0]))
  for (const message of [ended, hearing, ended, hearing]) void outbox.emit(message)
  await outbox.emit({ type: 'terminal_size', terminalId: 't', cols: 80, rows: 24 })
  await outbox.sent()
  expect(sent.map(({ type }) => type)).toEqual(['terminal_ended', 'terminal_ended', 'run_hearing', 'bridge_features'])
})

it('gives an approval an id, and keeps questions from a room that would refuse them', async () => {
  const { outbox, sent } = openOutbox(() => null)
  const waiting = { type: 'run_state_changed', source, state: 'waiting' } as const
  await outbox.emit({ ...waiting, prompt: { kind: 'approval', text: 'May I?' } })
  await outbox.emit({ ...waiting, prompt: { kind: 'question', text: 'Which?', questions: [], promptId: 'p' } })
  expect(sent.map((message) => 'prompt' in message && message.prompt)).toEqual([
    { kind: 'approval', text: 'May I?', promptId: expect.any(String) },
    { kind: 'question', text: 'Which?' },
  ])
})

it('lets no content out that was still waiting when sharing stopped', async () => {
  const { outbox, sent, sharing } = openOutbox(() => ({ features: ['thread_view'] }))
  const request = { threadRef: 't', requestId: 'r' }
  const items = [{ itemId: 'i', order: 1, kind: 'notice' as const }]
  void outbox.emit(output)
  void outbox.emit(ended)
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

it('sends nothing after a failed send, and stops the sharing for good', async () => {
  const refusal = new Error('refused')
  const { outbox, sent, sharing, onError } = openOutbox(() => Promise.reject(refusal))
  void outbox.emit(output)
  await expect(outbox.emit(ended)).rejects.toBe(refusal)
  sharing.resume()
  expect([sent.length, sharing.isOn]).toEqual([1, false])
  expect(onError).toHaveBeenCalledWith(refusal)
})
