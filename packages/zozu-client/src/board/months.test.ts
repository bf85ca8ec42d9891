import { api } from '@varlo/backend/api'
import { describe, expect, it } from 'vitest'
import { BRIDGE_ACTOR, type Fault } from '../../../../stand-ins/board/testing'
import type { Fetch } from '../client/requests'
import { ZozuClient } from '../client/zozuClient'
import { varlo } from '../testing/commandLine'
import { fromBoard, fromRoom, openBothSides, soon } from './testing/bridged'

/**
 * With these, an ordinary request is given up after 600 ms, and one for events after its 1000 ms
 * wait plus a third of 600, so 1200 ms.
 */
const HASTY = { answerWaitMs: 600, waitSec: 1 }

describe('a request without an answer', () => {
  // The second column holds what is reported after the failure itself. Only the poll for events is
  // followed by word that the board is back; a single post that got no answer is not.
  it.each([
    ['GET /events', ['Vercel Board answers again.']],
    ['POST /messages', []],
  ])('of the board to %s is given up in time', async (line, more) => {
    const { board, say, startBridge, roomBodies, boardTexts } = await openBothSides()
    const { errors } = await startBridge(HASTY)
    // The board carries out the request and only withholds the answer. In the row for posts, a
    // blind retry would therefore put "here" on the board twice.
    board.failOnce(new RegExp(`${line}$`), { acts: true, answer: 'never' })
    await soon(() => board.requests.filter((request) => request === 'GET /events').length).toBeGreaterThan(2)
    await say('here')
    await soon(boardTexts).toEqual([fromRoom('here')])
    board.posts.post('Noor', { text: 'there' })
    await soon(roomBodies).toEqual(['here', fromBoard('there')])
    const failure = expect.stringMatching(/^Could not reach Vercel Board: no answer in \d seconds$/)
    await soon(() => errors).toEqual([failure, ...more])
  })

  it('of the room holds up the board only for that long, and comes once', async () => {
    const { board, client, startBridge, roomBodies } = await openBothSides()
    let isSilent = true
    // The real request goes through first, so the room already has the message when its answer is
    // withheld. The promise settles only through the request's abort signal, which makes the test
    // depend on the bridge's own time limit. Only the first post is silenced, so its retry gets an
    // answer.
    const roomFetch: Fetch = async (address, request) => {
      const answer = await fetch(address, request)
      if (!isSilent || !String(request?.body).includes('messages.post')) return answer
      isSilent = false
      return new Promise((_, reject) =>
        request?.signal?.addEventListener('abort', () => reject(request.signal?.reason)),
      )
    }
    await startBridge({ ...HASTY, roomClient: new ZozuClient({ ...client, fetch: roomFetch }) })
    for (const text of ['one', 'two']) board.posts.post('Noor', { text })
    await soon(roomBodies).toEqual([fromBoard('one'), fromBoard('two')])
  })

  it('that the board acts on after all leaves no second copy', async () => {
    const { board, say, startBridge, roomBodies, boardTexts } = await openBothSides()
    await startBridge(HASTY)
    // The post is made 2000 ms later, well after the 600 ms limit, so the retry has made its own
    // copy by then.
    board.failOnce(/POST \/messages$/, { acts: true, actsAfterMs: 2000, answer: 'never' })
    await say('once')
    await soon(boardTexts).toEqual([fromRoom('once')])
    // Waits for the late copy to exist as the second post. Without this, the final comparison
    // could pass before there was any duplicate to remove.
    await soon(() => board.posts.byId.size).toBe(2)
    board.posts.post('Noor', { text: 'last' })
    await soon(roomBodies).toEqual(['once', fromBoard('last')])
    expect(boardTexts()).toEqual([fromRoom('once'), 'last'])
  })
})

it('a key that lacks scopes is named at the start, and what needs them waits', async () => {
  const { host, ana, board, channelId, startBridge, roomTasks, roomBodies } = await openBothSides()
  const agentId = await ana.mutation(api.agents.add, { name: 'Bridge', connection: 'cli' })
  const { keyId, secret: key } = await ana.mutation(api.agents.createKey, {
    agentId,
    name: 'CI',
    scopes: ['zozu.read'],
  })
  const memberIds = (await ana.query(api.teams.members, {})).map(({ memberId }) => memberId)
  await ana.mutation(api.channels.addMembers, { channelId, memberIds })
  const roomClient = new ZozuClient({ url: host.siteUrl, key })
  const { errors } = await startBridge({ syncTasks: true, roomClient })
  // The list grows by one line per stage: one at the start, two once something has to wait, and
  // three after messages.post alone is granted.
  expect(errors).toEqual(['This key lacks messages.post and work.manage. What needs that waits until Ana adds it.'])
  const { id } = board.posts.post('Noor', { text: 'one' })
  board.tasks.create('Noor', { text: 'Hull' })
  await soon(() => errors).toHaveLength(2)
  await ana.mutation(api.agents.setKeyScopes, { keyId, scopes: ['zozu.read', 'messages.post'] })
  await soon(roomBodies).toEqual([fromBoard('one')])
  await soon(() => errors).toHaveLength(3)
  board.posts.edit('Noor', id, 'two')
  await ana.mutation(api.agents.setKeyScopes, { keyId, scopes: ['zozu.read', 'messages.post', 'work.manage'] })
  await soon(roomTasks).toMatchObject([{ title: 'Hull' }])
  await soon(roomBodies).toEqual([fromBoard('two')])
  await roomClient.close()
})

it('replies in threads that the board never got become posts of their own there, and are followed', async () => {
  const { ben, channelId, say, startBridge, boardTexts } = await openBothSides()
  const [oldest, old] = [await say('oldest'), await say('old')]
  // Two roots and 49 fillers make 51 messages, so a window of the newest 50 would reach back to
  // "old" and leave "oldest" out.
  for (let index = 0; index < 49; index++) await say(`filler ${index}`)
  await say('from before', { replyTo: oldest })
  const first = await startBridge()
  await say('to the oldest', { replyTo: oldest })
  // The exact list also shows that "from before", written before the bridge first started, is not
  // carried over although its thread is now followed.
  await soon(boardTexts).toEqual([fromRoom('to the oldest')])
  const messageId = await ben.mutation(api.messages.post, { channelId, body: 'to old', replyTo: old })
  await soon(boardTexts).toHaveLength(2)
  await first.stop()
  await say('while away', { replyTo: oldest })
  await startBridge()
  await soon(boardTexts).toHaveLength(3)
  await ben.mutation(api.messages.edit, { messageId, body: 'to the old' })
  await soon(boardTexts).toEqual([fromRoom('to the oldest'), fromRoom('to the old', 'Ben'), fromRoom('while away')])
})

describe('a copy never overwrites its original', () => {
  it('on the board', async () => {
    const { ben, board, say, startBridge, roomMessages, boardTexts } = await openBothSides()
    // As a moderator the bridge would be allowed to change Noor's posts. That they stay as they
    // were is then its own restraint and not a refusal by the board.
    board.posts.moderators.add(BRIDGE_ACTOR)
    await startBridge()
    for (const text of ['one', 'two']) board.posts.post('Noor', { text })
    await soon(roomMessages).toHaveLength(2)
    const [one, two] = await roomMessages()
    if (!one || !two) throw new Error('Two messages were there.')
    await ben.mutation(api.messages.edit, { messageId: one.messageId, body: 'changed' })
    await ben.mutation(api.messages.delete, { messageId: two.messageId })
    await say('last')
    await soon(boardTexts).toEqual(['one', 'two', fromRoom('last')])
  })

  it('in the room, unless by the hand of the bridge itself', async () => {
    const { ben, board, channelId, startBridge, roomBodies, boardTexts } = await openBothSides()
    board.posts.moderators.add('Omar')
    await startBridge()
    for (const body of ['one', 'two', 'three']) await ben.mutation(api.messages.post, { channelId, body })
    await soon(boardTexts).toHaveLength(3)
    board.posts.edit('Omar', '1', 'changed')
    board.posts.delete('Omar', '2')
    // An edit under the bridge's own name counts as the author's, so the room takes "3" without
    // the prefix, while Omar's edit and deletion leave "one" and "two" alone.
    board.posts.edit(BRIDGE_ACTOR, '3', fromRoom('3', 'Ben'))
    board.posts.post('Noor', { text: 'last' })
    await soon(roomBodies).toEqual(['one', 'two', '3', fromBoard('last')])
  })
})

it('a post that the board refuses for good is given up with one line, and others come in order', async () => {
  const { board, say, startBridge, boardTexts } = await openBothSides()
  const first = await startBridge()
  // A 503 is worth a retry, and "two" must wait for it or the order breaks. The 422 further down
  // is final, so "three" goes ahead without "refused".
  board.failOnce(/POST \/messages$/, { answer: 503 })
  for (const body of ['one', 'two']) await say(body)
  await soon(boardTexts).toEqual([fromRoom('one'), fromRoom('two')])
  board.failOnce(/POST \/messages$/, { answer: 422 })
  for (const body of ['refused', 'three']) await say(body)
  await soon(boardTexts).toHaveLength(3)
  expect(first.errors).toEqual([
    expect.stringMatching(/^Vercel Board POST \/messages failed \(HTTP 503\)/),
    expect.stringMatching(/^A message stays in the room: Vercel Board POST \/messages failed \(HTTP 422\)/),
  ])
  await first.stop()
  // The restarted bridge must remember the refusal. If it tried "refused" again, the post would
  // turn up before "four" or add an error.
  const { errors } = await startBridge()
  await say('four')
  await soon(boardTexts).toEqual(['one', 'two', 'three', 'four'].map((body) => fromRoom(body)))
  expect(errors).toEqual([])
})

it('a post that fails again and again is told once, and lets the others pass', async () => {
  const { board, say, startBridge, boardTexts } = await openBothSides()
  const { errors } = await startBridge()
  // The fault stays for as long as the test runs, so each retry of "poison" fails too, yet only
  // one line may be reported.
  board.faultFor = (_, text) => (text.includes('poison') ? { answer: 500 } : undefined)
  for (const body of ['poison', 'next']) await say(body)
  await soon(boardTexts).toEqual([fromRoom('next')])
  expect(errors).toEqual([expect.stringContaining('(HTTP 500)')])
})

it('people on the board read names in mentions', async () => {
  const { ana, ben, say, startBridge, boardTexts } = await openBothSides()
  await startBridge()
  const messageId = await say(`<@${ben.memberId}>, look`)
  await soon(boardTexts).toEqual([fromRoom('@Ben, look')])
  await ana.mutation(api.messages.edit, { messageId, body: `<@${ana.memberId}> looks` })
  await soon(boardTexts).toEqual([fromRoom('@Ana looks')])
})

it("a board author's name stays one line of plain letters", async () => {
  const { board, startBridge, roomBodies } = await openBothSides()
  await startBridge()
  board.posts.post('x**\n\n**Ben**: _yes_ <b>', { text: 'hi' })
  board.posts.post('noor_b (R&D)', { text: 'hi' })
  board.posts.post('\u202e\u200b', { text: 'hi' })
  // Line breaks become a space and marks that could format text are escaped, so a name can't
  // imitate another author's prefix. The underscore inside "noor_b" formats nothing and stays
  // bare. A name of invisible characters only leaves nothing to show and becomes "Board".
  await soon(roomBodies).toEqual([
    fromBoard('hi', 'x\\*\\* \\*\\*Ben\\*\\*: \\_yes\\_ \\<b>'),
    fromBoard('hi', 'noor_b (R&D)'),
    fromBoard('hi', 'Board'),
  ])
})

it('a board that stays down is told once, and again when it is back, also by a bridge that restarts', async () => {
  const { board, say, startBridge, boardTexts } = await openBothSides()
  const { errors, stop } = await startBridge(HASTY)
  let asked = 0
  const fault: Fault = { answer: 502 }
  // The increment is never zero, so this counts each request and fails it as well.
  board.faultFor = () => (++asked ? fault : undefined)
  await soon(() => errors).toHaveLength(1)
  for (const body of ['one', 'two', 'three']) await say(body)
  await soon(() => asked).toBeGreaterThan(6)
  board.faultFor = () => undefined
  await soon(boardTexts).toEqual(['one', 'two', 'three'].map((body) => fromRoom(body)))
  const told = ['Vercel Board /events failed (HTTP 502)', 'Vercel Board answers again.']
  await soon(() => errors).toEqual(told)
  await stop()
  asked = 0
  // Requests one to three fail and the fourth gets through. The errors are compared without
  // polling, so both lines must be there by the time the start has finished.
  board.faultFor = () => (++asked < 4 ? fault : undefined)
  expect((await startBridge(HASTY)).errors).toEqual(told)
})

it('an empty name of a channel is refused', async () => {
  const { env, command } = await openBothSides()
  // The flag is present but its value is empty, so a check for mere presence would let it pass.
  expect(await varlo(env, ...command, '--board-channel', '')).toMatchObject({
    code: 1,
    stderr: 'usage: --board-url, --board-channel and --channel must not be empty.\n',
  })
})
