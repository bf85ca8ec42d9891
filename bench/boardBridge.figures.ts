/*
 * Measures a bridge process that mirrors messages between a room's channel and a board, first with
 * an empty state and then with 5,000 records. In between, the process is stopped, both sides and
 * its state file are filled by hand, and it is started again while another client keeps posting
 * elsewhere. Messages are timed in both directions by posting on one side and waiting for a change
 * on the other.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { api } from '@varlo/backend/api'
import { fromRoom, openBothSides, type Sides } from '@varlo/zozu-client/board/testing/bridged'
import { it } from 'vitest'
import { BRIDGE_ACTOR } from '../stand-ins/board/testing'
import { percentile, report, timeEach } from './figures'
import { clientOf } from './roomClients'

const RECORDS = 5000

it('the board bridge', { timeout: 1_200_000 }, async () => {
  const sides = await openBothSides()
  const { ana, board, channelId, spawnBridge } = sides
  const window = await clientOf(sides, ana)
  let onRoomChange = () => {}
  // One subscription serves all rounds, each of which puts its own resolver into `onRoomChange`.
  // Any update of the list ends the round, whatever it holds.
  window.onUpdate(api.messages.list, { channelId, limit: 1 }, () => onRoomChange())
  const toRoom = () =>
    new Promise<void>((resolve) => {
      onRoomChange = resolve
      board.posts.post('Noor', { text: 'From the board' })
    })
  async function reportBothWays(state: string, atMost: number) {
    for (const [way, send] of [
      ['board to room', toRoom],
      ['room to board', () => toBoard(sides)],
    ] as const) {
      const samples = []
      // The pause lies outside the measured time and lets late updates of one message pass before
      // the next round listens.
      for (let index = 0; index < 40; index++) samples.push(...(await sleep(150).then(() => timeEach(1, send))))
      const baseline = { name: 'median', value: percentile(samples, 50) }
      report({
        name: `a message from ${way}, ${state}, p95`,
        value: percentile(samples, 95),
        unit: 'ms',
        atMost,
        baseline,
      })
    }
  }

  let bridge = spawnBridge('--json')
  await bridge.firstLine
  await reportBothWays('empty state', 100)
  bridge.child.kill()
  // The process has to be gone before the state file is rewritten, or it could still save over it.
  await bridge.exitCode

  const [oldest] = await mirrorByHand(sides)
  const otherChannel = await ana.mutation(api.channels.create, { name: 'elsewhere' })
  const waits: number[] = []
  let isRestarting = true
  // Runs beside the restart until `isRestarting` turns false. Awaiting it afterwards puts its last
  // post into `waits` before the maximum is taken.
  const otherClient = (async () => {
    const post = () => window.mutation(api.messages.post, { channelId: otherChannel, body: 'Meanwhile' })
    while (isRestarting) waits.push(...(await sleep(50).then(() => timeEach(1, post))))
  })()
  const start = performance.now()
  // All three figures count from the same start, so each contains the ones before it.
  const seconds = () => (performance.now() - start) / 1000
  bridge = spawnBridge('--json')
  await bridge.firstLine
  report({ name: 'a restart with 5,000 messages is ready', value: seconds(), unit: 's', atMost: 10 })
  await toBoard(sides)
  report({ name: 'and mirrors a new room message', value: seconds(), unit: 's', atMost: 40 })
  await toBoard(sides, { replyTo: oldest })
  report({ name: 'and a reply to the oldest message', value: seconds(), unit: 's' })
  await sleep(5000)
  isRestarting = false
  await otherClient
  const baseline = { name: 'median', value: percentile(waits, 50) }
  report({
    name: 'meanwhile another client waits at most',
    value: Math.max(...waits),
    unit: 'ms',
    atMost: 250,
    baseline,
  })
  await reportBothWays('5,000 records', 250)
})

async function toBoard({ board, say }: Sides, more: Parameters<Sides['say']>[1] = {}): Promise<void> {
  // Settles at the board's next event of any kind, so nothing else may post there meanwhile. The
  // listener can stay, as resolving a settled promise again does nothing.
  const arrived = new Promise<void>((resolve) => board.posts.onEvent.add(resolve))
  await say('From the room', more)
  await arrived
}

/** Fills both sides and the state file, which the bridge itself would save 5,000 times on the way. */
async function mirrorByHand({ board, say, stateFile }: Sides) {
  const state = JSON.parse(await readFile(stateFile, 'utf8'))
  const ids = []
  state.records = []
  for (let index = 0; index < RECORDS; index++) {
    const body = `The tide table for day ${index} is ready, and agrees with the harbour's own.`
    // Keeps the text that the board stored, so that the record agrees with the board's copy and
    // not just with the room's body.
    const { id, text } = board.posts.post(BRIDGE_ACTOR, { text: fromRoom(body) })
    const varloMessageId = await say(body)
    const texts = { author: 'Ana', lastZozuBody: body, lastBoardText: text }
    state.records.push({ boardMessageId: id, varloMessageId, origin: 'zozu', deleted: false, ...texts })
    ids.push(varloMessageId)
  }
  // Both marks point to the end of what was just written. Lower ones would leave messages behind
  // them that the records already cover.
  const marks = {
    boardCursor: String(board.posts.events.length),
    zozuHighWaterId: ids.at(-1),
    zozuHighWaterAt: Date.now(),
  }
  await writeFile(stateFile, JSON.stringify({ ...state, ...marks }))
  return ids
}
