import { setTimeout as sleep } from 'node:timers/promises'
import { api } from '@varlo/backend/api'
import { expect, it } from 'vitest'
import type { Fault } from '../../../../stand-ins/board/testing'
import type { Fetch } from '../client/requests'
import { ZozuClient } from '../client/zozuClient'
import { fromBoard, fromRoom, openBothSides, type Sides } from './testing/bridged'

const HOURS = 24
const ANSWER_WAIT_MS = 800
const FAULTS: Fault[] = [
  { answer: 'never' },
  { acts: true, answer: 'never' },
  { acts: true, answer: 'never', actsAfterMs: 2 * ANSWER_WAIT_MS },
  { delayMs: ANSWER_WAIT_MS / 2 },
  { answer: 503 },
  { acts: true, answer: 502 },
  { acts: true, answer: 'lost' },
]

interface Said {
  name: string
  text: string
  /** The name of the first message of its thread. */
  root?: string
}

it('a day of a board and a room that fail leaves each message once, in order and with its last text', async () => {
  const sides = await openBothSides()
  const { board } = sides
  const said: Said[] = []
  const roomClient = new ZozuClient({ ...sides.client, fetch: forgetfulFetch })
  board.posts.repeated = 5

  /** As a service manager does. */
  async function start() {
    for (;;) {
      const bridge = await sides.startBridge({ roomClient, answerWaitMs: ANSWER_WAIT_MS, waitSec: 1 }).catch(() => null)
      if (bridge) return bridge
    }
  }

  let bridge = await start()
  for (let hour = 0; hour < HOURS; hour++) {
    const isDown = hour % 6 === 5
    board.faultFor = () => (isDown ? { answer: 'lost' } : chance(0.12) ? pick(FAULTS) : undefined)
    for (let step = 0; step < 6; step++) {
      await act(sides, said)
      await sleep(Math.random() * 120)
    }
    if (hour % 5 !== 4) continue
    await bridge.stop()
    await act(sides, said)
    board.faultFor = () => undefined
    bridge = await start()
  }
  board.faultFor = () => undefined

  const settled = { timeout: 60_000, interval: 300 }
  await expect.poll(async () => outline(await inRoom(sides, said)), settled).toEqual(outline(said))
  await expect.poll(() => outline(onBoard(sides, said)), settled).toEqual(outline(said))
  // What is still on its way would come now.
  await sleep(3 * ANSWER_WAIT_MS)
  expect(outline(await inRoom(sides, said))).toEqual(outline(said))
  expect(outline(onBoard(sides, said))).toEqual(outline(said))
  await bridge.stop()
  await roomClient.close()
}, 300_000)

/** Noor on the board or Ana in the room says something, answers somebody or corrects herself. */
async function act(sides: Sides, said: Said[]): Promise<void> {
  const { board, ana, say } = sides
  const side = chance(0.5) ? 'board' : 'room'
  const messages = side === 'board' ? onBoard(sides, said) : await inRoom(sides, said)
  const own = pick(messages.filter(({ name }) => name.startsWith(side)).slice(-6))
  if (own && chance(0.3)) {
    const text = `${own.name} v${Math.floor(Math.random() * 5)}`
    for (const one of said) if (one.name === own.name) one.text = text
    if (side === 'board') return board.posts.edit('Noor', own.id, text)
    await ana.mutation(api.messages.edit, { messageId: own.id as MessageId, body: text })
    return
  }
  const parent = chance(0.3) ? pick(messages.slice(-8)) : undefined
  const name = `${side} ${said.length}`
  said.push({ name, text: `${name} v0`, root: parent && (parent.root ?? parent.name) })
  if (side === 'board') board.posts.post('Noor', { text: `${name} v0`, re: parent?.id })
  else await say(`${name} v0`, { replyTo: parent?.id as MessageId | undefined })
}

type MessageId = Awaited<ReturnType<Sides['say']>>

async function inRoom({ roomMessages }: Sides, said: Said[]) {
  const all = (await roomMessages()).map(({ messageId, body, replyTo }) => ({ id: messageId, text: body, replyTo }))
  return named('room', all, fromBoard(''), said)
}

function onBoard({ board }: Sides, said: Said[]) {
  const all = board.posts.list().map(({ id, text, re }) => ({ id, text, replyTo: re }))
  return named('board', all, fromRoom(''), said)
}

function named(side: string, all: { id: string; text: string; replyTo?: string }[], prefix: string, said: Said[]) {
  const texts = new Map(all.map(({ id, text }) => [id, text.replace(prefix, '')]))
  const nameOf = (id = '') => texts.get(id)?.replace(/ v\d$/, '')
  const rootOf = (id?: string): string | undefined => {
    const name = nameOf(id)
    // Where a message was written, it may answer a copy that the bridge has replaced since.
    if (name?.startsWith(side)) return said.find((one) => one.name === name)?.root
    const replyTo = all.find((one) => one.id === id)?.replyTo
    return replyTo && (rootOf(replyTo) ?? nameOf(replyTo))
  }
  return all.map(({ id }) => ({ id, text: texts.get(id) ?? '', name: nameOf(id) ?? '', root: rootOf(id) }))
}

/** What each side said in the channel and in each thread, in order. How the two interleave is a matter of moments. */
function outline(messages: Said[]): Record<string, string[]> {
  const threads: Record<string, string[]> = {}
  for (const { name, text, root = 'channel' } of messages) {
    const key = `${name.split(' ')[0]} in ${root}`
    threads[key] = [...(threads[key] ?? []), text]
  }
  return threads
}

/** Some of the room's answers never come. */
const forgetfulFetch: Fetch = async (address, request) => {
  const answer = await fetch(address, request)
  if (!chance(0.04)) return answer
  return new Promise((_, reject) => request?.signal?.addEventListener('abort', () => reject(request.signal?.reason)))
}

function chance(share: number): boolean {
  return Math.random() < share
}

function pick<T>(list: T[]): T | undefined {
  return list[Math.floor(Math.random() * list.length)]
}
