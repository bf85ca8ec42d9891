import { type CanvasShape, MAX_ELEMENT_BYTES } from '@varlo/backend/lib/canvasShapes'
import { ConvexError } from 'convex/values'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { memoryStorage } from '../../../testing/memoryStorage'
import { canvasSaver, freshRemote } from './canvasSaver'
import { canvasStash } from './canvasStash'
import { attemptShapeSave } from './shapeSaves'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const shape = (id: string, version = 1, versionNonce = 5, more = {}) => ({ id, version, versionNonce, ...more })
const many = (count: number, more = {}) => Array.from({ length: count }, (_, n) => shape(`s${n}`, 1, 5, more))

/** `refusal` gives the code that the room answers a batch with. */
function openCanvas(
  refusal: (batch: CanvasShape[]) => string | undefined = () => undefined,
  storage = memoryStorage(),
) {
  const [sent, saved, told] = [[] as CanvasShape[][], [] as CanvasShape[], [] as string[]]
  async function room(batch: CanvasShape[]) {
    sent.push(batch)
    await new Promise((resolve) => setTimeout(resolve, 10))
    const code = refusal(batch)
    if (code) throw new ConvexError({ code, message: 'No.' })
    saved.push(...batch)
  }
  const stash = canvasStash(storage, 'file')
  const save = (batch: CanvasShape[]) => attemptShapeSave(batch, room)
  const saver = canvasSaver({ save, onRejected: (message) => told.push(message), maxBytes: MAX_ELEMENT_BYTES, stash })
  return { saver, stash, storage, sent, saved, told }
}

it('sends a shape that is edited in place again, and nothing that the room has', async () => {
  const { saver, saved, storage } = openCanvas()
  const stroke = shape('stroke')
  saver.confirm([shape('old')])
  saver.changed([shape('old'), stroke])
  await vi.advanceTimersByTimeAsync(255)
  stroke.version = 2
  saver.changed([shape('old'), stroke])
  await vi.runAllTimersAsync()
  expect([saved, storage.texts.size]).toEqual([[shape('stroke', 1), shape('stroke', 2)], 0])
})

it.each([
  ['the room finds malformed', { isBad: true }, "A shape can't be saved: No."],
  ["the client can't send", { $bad: true }, "A shape can't be saved: It holds a field"],
  ['is too large', { text: 'é'.repeat(40_000) }, 'A shape is too large to save'],
])('one shape among 400 that %s costs only itself', async (_what, fault, message) => {
  const { saver, saved, told, storage } = openCanvas((batch) =>
    batch.some((one) => 'isBad' in one) ? 'invalid' : undefined,
  )
  const shapes = many(400).with(123, shape('bad', 1, 5, fault))
  for (let report = 0; report < 2; report++) {
    saver.changed(shapes)
    await vi.runAllTimersAsync()
  }
  expect([saved.length, told, storage.texts.size]).toEqual([399, [expect.stringContaining(message)], 0])
})

it('bounds a batch in bytes', async () => {
  const { saver, sent } = openCanvas()
  saver.changed(many(40, { text: 'x'.repeat(60_000) }))
  await vi.runAllTimersAsync()
  expect(sent.map((batch) => batch.length)).toEqual([16, 16, 8])
})

it('keeps its shapes through a lapsed sign-in, gives up some time after leaving, and sends them at the next opening', async () => {
  const lapsed = openCanvas(() => 'unauthenticated')
  lapsed.saver.changed([shape('a', 2), shape('b', 2)])
  lapsed.saver.dispose()
  await vi.runAllTimersAsync()
  expect([lapsed.sent.length, lapsed.told]).toEqual([7, []])

  const { saver, saved, storage } = openCanvas(undefined, lapsed.storage)
  saver.confirm([shape('a', 1), shape('b', 2, 4)])
  expect(saver.restore()).toEqual([shape('a', 2)])
  await vi.runAllTimersAsync()
  expect([saved, storage.texts.size]).toEqual([[shape('a', 2)], 0])
})

it('gives a batch up, with one message, when the canvas is gone', async () => {
  const { saver, told, stash } = openCanvas(() => 'not_found')
  saver.changed(many(3))
  await vi.runAllTimersAsync()
  expect([told, saver.pendingCount, stash.shapes()]).toEqual([["The canvas can't be saved: No."], 0, []])
})

it('settles a tie by the lower nonce, whichever side it is on', () => {
  const { saver } = openCanvas()
  saver.confirm([shape('mine'), shape('theirs'), shape('same')])
  saver.changed([shape('mine', 1, 4), shape('theirs', 1, 6)])
  expect(saver.pendingCount).toBe(1)
  expect(freshRemote(saver.confirmed, [shape('theirs', 1, 4), shape('same')])).toEqual([shape('theirs', 1, 4)])
})
