/*
 * Lets two people post, edit, delete, react and work on tasks at random on both sides while the
 * bridge between them is killed again and again and the board gives faulty answers. peopleOn keeps
 * its own books of what should exist, beside the real calls. In the end both sides are reduced to
 * sorted lines in one common form and compared with those books, so that a lost, doubled or stale
 * item shows up as a difference.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { api } from '@varlo/backend/api'
import { pairMachine } from '@varlo/backend/testing'
import { expect, it, vi } from 'vitest'
import { BRIDGE_ACTOR, type Fault } from '../../../../stand-ins/board/testing'
import { extractBoardTaskLink } from './tasks/taskText'
import { fromBoard, fromRoom, openBothSides, type Sides } from './testing/bridged'

const KILLS = 50
const EMOJI = { thumbs_up: '👍', rocket: '🚀', eyes: '👀' }
const FAULTS: Fault[] = [
  { acts: true, answer: 'lost' },
  { acts: true, answer: 502 },
  { acts: true, answer: 200 },
  { answer: 'lost' },
  { answer: 503 },
  { answer: 429 },
]

type MessageId = Awaited<ReturnType<Sides['say']>>
type TaskId = Awaited<ReturnType<Sides['roomTasks']>>[number]['taskId']

// Each round starts with a running bridge, kills it, lets people go on without it and starts the
// next. The bridge of the last round isn't killed and has to bring both sides into line.
it('everything is mirrored once, though the bridge is killed fifty times and the board loses answers', async () => {
  const sides = await openBothSides()
  const { board } = sides
  const people = await peopleOn(sides)
  let bridge = sides.spawnBridge('--tasks', '--json')
  await bridge.firstLine

  for (let kills = 0; kills < KILLS; kills++) {
    // Half of the kills come while the board has acted and the bridge is waiting for its answer.
    let mayKill = kills % 2 === 0
    // Taken out of the variable because faultFor keeps using this child, while `bridge` is
    // replaced at the end of the round.
    const { child, firstLine, exitCode } = bridge
    board.faultFor = (line) => {
      if (!line.startsWith('POST')) return chance(0.01) ? { answer: 'lost' } : undefined
      // kill answers true once the signal is sent, which turns mayKill off. In even rounds the
      // child may thus die in the middle of a request; in odd rounds the kill after the sleep is
      // the first.
      if (mayKill && chance(0.15)) mayKill = !child.kill('SIGKILL')
      return chance(0.15)
        ? pick(FAULTS.filter((fault) => fault.answer !== 200 || line === 'POST /messages'))
        : undefined
    }
    // Awaited after faultFor is set, so that the requests of the start meet faults too.
    await firstLine
    for (let step = 0; step < 12; step++) await people.act()
    await sleep(Math.random() * 40)
    child.kill('SIGKILL')
    await exitCode
    // These changes happen while no bridge runs, so the next one has to catch up on them.
    for (let step = 0; step < 4; step++) await people.act()
    // Set before the last start, so that the final bridge can settle without new faults.
    if (kills === KILLS - 1) board.faultFor = () => undefined
    bridge = sides.spawnBridge('--tasks', '--json')
  }

  const settled = { timeout: 60_000, interval: 300 }
  // Nobody acts any more, so the expected list stands still while the sides are polled. Both lists
  // keep duplicates, so a message mirrored twice fails as surely as a missing one.
  await expect.poll(() => messagesInRoom(sides), settled).toEqual(people.expectedMessages())
  await expect.poll(() => messagesOnBoard(sides), settled).toEqual(people.expectedMessages())
  await vi.waitFor(async () => {
    expect(await tasksInRoom(sides)).toEqual(tasksOnBoard(sides))
    expect(tasksOnBoard(sides).map((task) => task.title)).toEqual(people.expectedTaskTitles())
  }, settled)
  // These are the errors of the last bridge alone, which ran without faults. Those of the killed
  // ones aren't looked at.
  expect(bridge.errors).toEqual([])
}, 600_000)

interface Said {
  /** Such as "board 7" or "room 12". The text is this and its version. */
  name: string
  text: string
  file?: string
  reactions: Set<string>
  /**
   * Unset until the message is posted, then false, and true after deletion. Steps pick messages
   * with false alone.
   */
  isDeleted?: boolean
}

/** Noor on the board and Ana in the room. Each changes only their own messages and tasks, and reacts to any. */
async function peopleOn(sides: Sides) {
  const { board, ana, anasClient } = sides
  const { posts, tasks } = board
  const machine = await pairMachine(sides.host, ana, { limits: { slots: 64 } })
  const said = new Map<string, Said>()
  // Both task lists stay in order of creation, which the choice of needs relies on.
  const noorsTasks: string[] = []
  const anasTasks: TaskId[] = []
  const titles = new Map<string, string>()
  // Shared by messages and tasks of both sides, so no name or title comes twice. The comparisons
  // match by text and need that.
  let count = 0

  function newSaid(side: string): Said {
    const name = `${side} ${++count}`
    return { name, text: `${name} v0`, file: chance(0.2) ? `${name}.txt` : undefined, reactions: new Set() }
  }
  // Finds the entry from the original or from its mirrored copy, since nameIn looks at the end of
  // the text and passes over what the bridge puts before it.
  const saidIn = (text: string) => said.get(nameIn(text))
  const onBoard = () =>
    pick(
      posts
        .list()
        .filter((post) => saidIn(post.text)?.isDeleted === false)
        .slice(-12),
    )
  const standing = async () => (await sides.roomMessages(8)).filter(({ body }) => saidIn(body)?.isDeleted === false)
  const inRoom = async () => pick((await standing()).slice(-12))
  /** A thread whose first message was deleted takes no replies. */
  const answerable = async () => {
    const messages = await standing()
    // The undefined lets messages that are no replies through. A reply counts only if the message
    // it answers is among those still standing.
    const roots = new Set<string | undefined>([undefined, ...messages.map(({ messageId }) => messageId)])
    return pick(messages.filter(({ replyTo }) => roots.has(replyTo)).slice(-12))
  }
  // Answers true if the reaction was there and is now removed. If it wasn't, delete gives false,
  // the reaction is added, and the negated set gives false.
  const toggle = (one: Said, reaction: string) => one.reactions.delete(reaction) || !one.reactions.add(reaction)
  const newTitle = (id: string, side: string) => titles.set(id, `${side} task ${++count}`).get(id) ?? ''

  // In turn: a new board post, a new room message, a change on the board, a change in the room.
  // The books are updated beside each call, and act is awaited, so steps don't overlap.
  const steps = [
    () => {
      const one = newSaid('board')
      const attachments = one.file ? [posts.keepFile(one.file, 'text/plain', Buffer.from(one.name))] : []
      posts.post('Noor', { text: one.text, re: chance(0.4) ? onBoard()?.id : undefined, attachments })
      said.set(one.name, { ...one, isDeleted: false })
    },
    async () => {
      const one = newSaid('room')
      const attachments = one.file ? [await anasClient.upload(Buffer.from(one.name), one.file)] : []
      const parent = chance(0.4) ? await answerable() : undefined
      const { channelId } = sides
      await anasClient.call('messages.post', { channelId, body: one.text, replyTo: parent?.messageId, attachments })
      said.set(one.name, { ...one, isDeleted: false })
    },
    () => {
      const post = onBoard()
      const one = post && saidIn(post.text)
      if (!one) return
      // A post by the bridge is Ana's, so Noor can only react to it. Her own posts get a reaction
      // in 40% of cases, and otherwise an edit or deletion.
      if (post.author.id === BRIDGE_ACTOR || chance(0.4)) {
        const name = pick(Object.keys(EMOJI)) ?? ''
        return posts.react('Noor', post.id, name, toggle(one, `${name} by Noor`))
      }
      one.isDeleted = chance(0.3)
      // One of three versions, so an edit may repeat the current text or go back to an earlier
      // one. The bridge must then tell a real change from the echo of its own.
      one.text = `${one.name} v${Math.floor(Math.random() * 3)}`
      if (one.isDeleted) posts.delete('Noor', post.id)
      else posts.edit('Noor', post.id, one.text)
    },
    async () => {
      const message = await inRoom()
      const one = message && saidIn(message.body)
      if (!one) return
      const messageId: MessageId = message.messageId
      // The same rule as on the board: what Ana didn't write herself she can only react to.
      if (message.author.name !== 'Ana' || chance(0.4)) {
        const [name, emoji = ''] = pick(Object.entries(EMOJI)) ?? []
        return ana.mutation(toggle(one, `${name} by Ana`) ? api.messages.unreact : api.messages.react, {
          messageId,
          emoji,
        })
      }
      one.isDeleted = chance(0.3)
      one.text = `${one.name} v${Math.floor(Math.random() * 3)}`
      if (one.isDeleted) await ana.mutation(api.messages.delete, { messageId })
      else await ana.mutation(api.messages.edit, { messageId, body: one.text })
    },
  ]

  const taskSteps = [
    () => {
      // The count goes up here and is read again for the title below, so both are the same text.
      const { id } = tasks.create('Noor', { text: `board task ${++count}`, needs: some(noorsTasks) })
      titles.set(id, `board task ${count}`)
      noorsTasks.push(id)
    },
    async () => {
      const title = `room task ${++count}`
      const taskId = await ana.mutation(api.tasks.create, { title, needs: some(anasTasks) })
      titles.set(taskId, title)
      anasTasks.push(taskId)
    },
    () => {
      const id = pick(noorsTasks.slice(-6))
      if (!id) return
      if (chance(0.3)) return posts.edit('Noor', id, newTitle(id, 'board'))
      // Needs come from tasks created before this one, so no circle of tasks waiting for each
      // other can arise. The room step below does the same.
      if (chance(0.4)) return tasks.setNeeds('Noor', id, some(noorsTasks.slice(0, noorsTasks.indexOf(id))))
      if (!['ready', 'claimed'].includes(tasks.get(id).task.state)) return
      const claim = tasks.claim('Noor', id, 'noor')
      // Half of the claims are left open, so claimed tasks that aren't finished have to be
      // mirrored as well.
      if (chance(0.5)) tasks.complete('Noor', id, claim, 'Done')
    },
    async () => {
      const taskId = pick(anasTasks.slice(-6))
      const task = taskId && (await ana.query(api.tasks.get, { taskId }))
      if (!task || task.closedAt) return
      if (chance(0.3)) return ana.mutation(api.tasks.update, { taskId, title: newTitle(taskId, 'room') })
      if (chance(0.4))
        return ana.mutation(api.tasks.update, { taskId, needs: some(anasTasks.slice(0, anasTasks.indexOf(taskId))) })
      await machine.heartbeat()
      const run = await machine.start(ana, { taskId, harness: 'shell' })
      await run.exit()
      // A task that is closed before the bridge has seen it stays in the room.
      const isMirrored = tasks.list().some((post) => post.text === task.title)
      if (isMirrored && chance(0.5)) await ana.mutation(api.tasks.keepRun, { taskId, runId: run.runId })
    },
  ]

  return {
    // A quarter of the steps are for tasks, the rest for messages.
    act: async () => pick(chance(0.25) ? taskSteps : steps)?.(),
    // Each id keeps its latest title alone, so a renamed task is expected once, under the new
    // name.
    expectedTaskTitles: () => [...titles.values()].sort(),
    expectedMessages: () =>
      [...said.values()]
        .filter((one) => !one.isDeleted)
        .map(({ text, file, name, reactions }) =>
          summary(text, file ? [`${file} (${name.length})`] : [], [...reactions]),
        )
        .sort(),
  }
}

/**
 * Removes the bridge's opening from bodies that came from the board, and gives Noor the reactions
 * that stand under Ben's name in the room. Both sides then read alike.
 */
async function messagesInRoom({ roomMessages }: Sides): Promise<string[]> {
  const all = (await roomMessages()).filter(({ body }) => !body.startsWith(fromBoard('Varlo Roda task', BRIDGE_ACTOR)))
  return all
    .map(({ body, attachments, reactions }) =>
      summary(
        body.replace(fromBoard('board'), 'board'),
        attachments.map(({ name, size }) => `${name} (${size})`),
        reactions.flatMap(({ emoji, names }) => {
          const name = Object.entries(EMOJI).find(([, character]) => character === emoji)?.[0]
          return names.map((member) => `${name} by ${member === 'Ben' ? 'Noor' : member}`)
        }),
      ),
    )
    .sort()
}

/**
 * The counterpart for the board: here the room's opening goes, and the bridge's own reactions
 * count as Ana's.
 */
function messagesOnBoard({ board: { posts } }: Sides): string[] {
  const all = posts.list().filter(({ task, text }) => !task && !text.startsWith('Varlo Roda task'))
  return all
    .map(({ id, text, attachments }) =>
      summary(
        text.replace(fromRoom('room'), 'room'),
        attachments.map(({ name, size }) => `${name} (${size})`),
        posts.reactionsTo(id).map((reaction) => reaction.replace(BRIDGE_ACTOR, 'Ana')),
      ),
    )
    .sort()
}

/** Finished is what Noor has completed on the board, or Ana has closed in the room. Nothing waits for such a task. */
async function tasksInRoom({ roomTasks }: Sides) {
  const all = await roomTasks()
  const described = all.map(({ title, closedAt, description, needs }) => {
    // A task completed on the board may still be open in the room. The link in its description
    // then says that it is finished.
    const isFinished = closedAt !== undefined || extractBoardTaskLink(description)?.completed === true
    const open = all.filter(({ taskId }) => needs.some((need) => need.taskId === taskId && !need.closed))
    // A closed task is listed without needs; tasksOnBoard leaves them out for the same tasks.
    return { title, isFinished, needs: closedAt ? [] : open.map((task) => task.title).sort() }
  })
  return described.sort((a, b) => (a.title < b.title ? -1 : 1))
}

function tasksOnBoard({ board: { tasks, posts } }: Sides) {
  const isCompleted = (id: string) => tasks.get(id).task.state === 'completed'
  const described = tasks.list().map(({ id, text, task, author }) => {
    // A closing in the room reaches the board as a reply to the task, so the replies are searched
    // for it.
    const isToldClosed = posts.list().some((post) => post.re === id && post.text.includes('**closed**'))
    const isFinished = isCompleted(id) || isToldClosed
    // The bridge's own posts are the room's tasks. Once finished they drop their needs, as closed
    // tasks do in tasksInRoom; Noor's keep those that aren't completed.
    const open = isFinished && author.id === BRIDGE_ACTOR ? [] : task.needs.filter((need) => !isCompleted(need))
    return { title: text, isFinished, needs: open.map((need) => tasks.get(need).text).sort() }
  })
  return described.sort((a, b) => (a.title < b.title ? -1 : 1))
}

/**
 * A file holds its message's name, so "board 7" with a file and a reaction gives "board 7 v1,
 * board 7.txt (7), rocket by Ana". Reactions are sorted because their order may differ between the
 * sides.
 */
function summary(text: string, files: string[], reactions: string[]): string {
  return [text, ...files, ...reactions.sort()].join(', ')
}

/**
 * "room 12 v2" gives "room 12", whatever stands before it. Other texts, such as task titles, give
 * an empty name, under which nothing is kept.
 */
function nameIn(text: string): string {
  return /((?:board|room) \d+) v\d$/.exec(text)?.[1] ?? ''
}

function chance(share: number): boolean {
  return Math.random() < share
}

/**
 * An empty list gives undefined, which the steps take as nothing to do.
 */
function pick<T>(list: T[]): T | undefined {
  return list[Math.floor(Math.random() * list.length)]
}

/**
 * Each of the last four is taken with a chance of 30%, so about a quarter of the results from a
 * full list are empty.
 */
function some<T>(list: T[]): T[] {
  return list.slice(-4).filter(() => chance(0.3))
}
