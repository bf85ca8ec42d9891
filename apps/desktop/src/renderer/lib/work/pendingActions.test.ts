import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { MemberId } from '../room/records'
import { createPendingQueue, type PendingAction, UNDO_MS } from './pendingActions'

const ANA = 'ana' as MemberId

function settle(id: string, fields: object = {}): PendingAction {
  const action = {
    id,
    teamId: 'tidewater',
    memberId: ANA,
    kind: 'settle',
    args: { taskId: id },
    deadline: Date.now() + UNDO_MS,
  }
  return { ...action, changedAt: 1, ...fields } as PendingAction
}

function storageWith(text?: string) {
  let saved = text
  return {
    read: () => saved,
    write(_key: string, next: string) {
      saved = next
    },
    ids: () => JSON.parse(saved ?? '[]').map(({ id }: PendingAction) => id),
  }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('sends an action once at its deadline, and keeps it saved and beyond recall until the room has answered', async () => {
  const storage = storageWith()
  const queue = createPendingQueue(storage)
  const commit = vi.fn(() => new Promise((resolve) => setTimeout(resolve, 500)))
  expect([queue.queue(settle('a'), commit), queue.queue(settle('a'), commit)]).toEqual([true, false])
  await vi.advanceTimersByTimeAsync(UNDO_MS - 1)
  expect(commit).not.toHaveBeenCalled()

  await vi.advanceTimersByTimeAsync(1)
  expect([queue.cancel('a'), queue.stale([{ id: 'a', changedAt: 2 }]), storage.ids()]).toEqual([false, [], ['a']])
  await vi.runAllTimersAsync()
  expect([commit.mock.calls.length, queue.ids().size, storage.ids()]).toEqual([1, 0, []])
})

it('forgets an action whose commit throws, so that its row comes back', async () => {
  const queue = createPendingQueue()
  queue.queue(settle('a'), () => {
    throw new Error('refused')
  })
  await vi.runAllTimersAsync()
  expect(queue.ids().size).toBe(0)
})

it('keeps an action for its person while someone else is signed in', async () => {
  const storage = storageWith()
  const queue = createPendingQueue(storage)
  queue.queue(settle('a'), async () => false)
  await vi.runAllTimersAsync()
  expect([queue.ids().size, storage.ids()]).toEqual([0, ['a']])
  queue.queue(settle('a', { memberId: 'ben' }), () => {})
  await vi.runAllTimersAsync()
  expect(storage.ids()).toEqual(['a'])

  queue.replay(ANA, async () => true)
  await vi.runAllTimersAsync()
  expect(storage.ids()).toEqual([])
})

it("replays one member's actions: what is due at once, the rest in its time", async () => {
  const saved = [
    settle('due', { deadline: Date.now() }),
    settle('later', { deadline: Date.now() + 3000 }),
    settle('of another', { memberId: 'ben' }),
  ]
  const storage = storageWith(JSON.stringify(saved))
  const queue = createPendingQueue(storage)
  const sent: string[] = []
  const replay = () => queue.replay(ANA, ({ id }) => sent.push(id))
  expect([replay(), replay(), sent]).toEqual([[saved[1]], [], []])
  await vi.advanceTimersByTimeAsync(2999)
  expect([sent, [...queue.ids()]]).toEqual([['due'], ['later']])
  await vi.runAllTimersAsync()
  expect([sent, storage.ids()]).toEqual([['due', 'later'], ['of another']])
})

it.each([
  ['both ids', { args: { taskId: 'a', runId: 'a' } }],
  ["another row's id", { args: { taskId: 'b' } }],
  ['a snooze without its time', { kind: 'snooze' }],
  ['a settle with a time', { args: { taskId: 'a', until: 5 } }],
  ['a further argument', { args: { taskId: 'a', teamId: 'kelp' } }],
  ['no deadline', { deadline: null }],
  ['nobody who did it', { memberId: undefined }],
])('leaves out a saved record with %s', (_fault, fields) => {
  const sound = settle('sound', { kind: 'snooze', args: { runId: 'sound', until: 5 } })
  const queue = createPendingQueue(storageWith(JSON.stringify([settle('a', fields), null, sound])))
  expect(queue.replay(ANA, () => {})).toEqual([sound])
})

it.each(['{', '{}'])('goes on when storage holds %s', (text) => {
  const storage = storageWith(text)
  createPendingQueue(storage).queue(settle('a'), () => {})
  expect(storage.ids()).toEqual(['a'])
})
