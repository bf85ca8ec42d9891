/*
 * Sets up a room with two members and a board for one test, and runs the bridge between them,
 * either inside the test's process or as the built program. Both ways use the same channel, token
 * and state file, so a later run takes up where an earlier one stopped. A shared promise can hold
 * back the board's events to make edits cross. Whatever is started here is ended when the test
 * finishes.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { api } from '@varlo/backend/api'
import { messageOf } from '@varlo/protocol/messageOf'
import { expect, onTestFinished } from 'vitest'
import { BOARD_TOKEN, startBoard } from '../../../../../stand-ins/board/testing'
import type { ZozuClient } from '../../client/zozuClient'
import { openTidewater, VARLO } from '../../testing/commandLine'
import { bridgeBoardAndZozu } from '../boardSync'
import type { BridgeOptions } from '../run'

export type Sides = Awaited<ReturnType<typeof openBothSides>>

/**
 * Tries every 25 ms for up to 20 seconds, and has to be awaited. The read may be asynchronous.
 */
export const soon = <T>(read: () => T) => expect.poll(read, { timeout: 20_000, interval: 25 })

/** A real room and a board. The bridge is Ben in the private channel #harbour, where Ana writes. */
export async function openBothSides() {
  const [room, board] = await Promise.all([openTidewater(), startBoard()])
  const { ana, ben } = room
  const channelId = await ana.mutation(api.channels.createPrivate, { name: 'harbour', memberIds: [ben.memberId] })
  const [{ env, client }, { client: anasClient }] = await Promise.all([room.signIn(ben), room.signIn(ana)])
  const stateFile = join(env.HOME, 'state', 'board.json')
  // The address ends in a slash here but not in startBridge, so both spellings have to work.
  const pair = ['--board-url', `${board.url}/`, '--board-channel', 'dev', '--channel', channelId]
  const command = ['bridge-board', ...pair, '--board-token', BOARD_TOKEN, '--state-file', stateFile]
  // While this is pending, startBridge's fetch keeps back answers about events. Undefined or
  // resolved, it holds up nothing.
  let unheard: Promise<void> | undefined
  onTestFinished(() => client.close())

  /** Runs the bridge in the test's process, and answers once it is ready. */
  async function startBridge({
    roomClient = client,
    ...options
  }: Partial<BridgeOptions> & { roomClient?: ZozuClient } = {}) {
    const life = new AbortController()
    const errors: string[] = []
    let onReady = () => {}
    const ready = new Promise<void>((resolve) => {
      onReady = resolve
    })
    // The test's options come last and win over these. Notes and errors share one list, so an
    // empty list means that the bridge said nothing at all.
    const ended = bridgeBoardAndZozu(roomClient, {
      ...{ boardUrl: board.url, boardChannel: 'dev', boardToken: BOARD_TOKEN, varloChannelId: channelId, stateFile },
      ...{ signal: life.signal, onReady, onError: (error) => errors.push(messageOf(error)) },
      onNote: (text) => errors.push(text),
      async boardFetch(address, request) {
        const response = await fetch(address, request)
        // The board has answered by now, and only the hearing is put off. Other requests go
        // through, so the bridge can still write.
        if (String(address).includes('/events')) await unheard
        return response
      },
      ...options,
    })
    // Also waits for the run to end, and rejects if the run failed.
    async function stop() {
      life.abort()
      await ended
    }
    // A failure was for the test to see, and must not break the cleanup.
    onTestFinished(() => stop().catch(() => {}))
    // A bridge that fails before it is ready makes startBridge reject instead of hang.
    await Promise.race([ready, ended])
    return { errors, stop }
  }

  /** Someone edits on the board, which the bridge hears only after `meanwhile`. */
  async function crossEdits(id: string, text: string, meanwhile: () => Promise<void>) {
    // Changes the stored post directly, so the event has to be logged by hand below.
    const post = Object.assign(board.posts.get(id), { text })
    let hear = () => {}
    // The gate has to be shut before the event is logged, or the bridge could hear of it at once.
    unheard = new Promise((resolve) => {
      hear = resolve
    })
    board.posts.log('message.edited', 'Noor', post, { text })
    await meanwhile()
    hear()
  }

  /** Runs the built program. `lines` and `errors` grow while it prints. */
  function spawnBridge(...more: string[]) {
    const child = spawn(process.execPath, [VARLO, ...command, ...more], { env })
    onTestFinished(() => void child.kill('SIGKILL'))
    const lines: string[] = []
    const errors: string[] = []
    const output = createInterface({ input: child.stdout }).on('line', (line) => lines.push(line))
    createInterface({ input: child.stderr }).on('line', (line) => errors.push(line))
    // The close event comes after the output streams have ended, unlike exit, so no printed line
    // is still to come.
    const exitCode = once(child, 'close').then(([code]) => code)
    // A program that ends without printing settles this with its exit code, where waiting for a
    // line alone would hang.
    return { child, lines, errors, exitCode, firstLine: Promise.race([once(output, 'line'), exitCode]) }
  }

  /** Every message of the channel that isn't deleted, each root followed by its replies. */
  async function roomMessages(newestRoots = Infinity) {
    const roots = []
    for (let cursor: string | null = null, isDone = false; !isDone && roots.length < newestRoots; ) {
      const answer: Page = await ana.query(api.messages.list, { channelId, cursor })
      if (!('page' in answer)) throw new Error('A cursor asks for a page.')
      // Pages come newest first. With 4, 3 and then 2, 1, turning each round and putting it in
      // front gives 1, 2, 3, 4.
      roots.unshift(...answer.page.toReversed())
      ;({ continueCursor: cursor, isDone } = answer)
    }
    const all = []
    // The last page may bring more roots than were asked for. With Infinity the slice keeps them
    // all.
    for (const root of roots.slice(-newestRoots)) {
      all.push(
        root,
        ...(root.replyCount > 0 ? await ana.query(api.messages.replies, { messageId: root.messageId }) : []),
      )
    }
    // Filtered only now, so a deleted root still counts towards the number asked for, and its
    // replies stay.
    return all.filter((message) => message.deletedAt === undefined && !message.system)
  }

  return {
    ...room,
    ...{ board, channelId, env, client, anasClient, stateFile, command },
    ...{ startBridge, crossEdits, spawnBridge, roomMessages },
    say: (body: string, more: Partial<Post> = {}) => ana.mutation(api.messages.post, { channelId, body, ...more }),
    roomBodies: async () => (await roomMessages()).map((message) => message.body),
    boardTexts: () => board.posts.list().map((post) => post.text),
    // Closed tasks are included, since tests look at them after their completion.
    roomTasks: () => ana.query(api.tasks.board, { includeClosed: true }),
  }
}

type Page = (typeof api.messages.list)['_returnType']
type Post = (typeof api.messages.post)['_args']

export function fromBoard(text: string, author = 'Noor'): string {
  return `**${author}** (via Vercel Board #dev): ${text}`
}

export function fromRoom(body: string, author = 'Ana'): string {
  return `**${author}** (via Varlo Roda): ${body}`
}
