import { ConvexError } from 'convex/values'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ChannelId, JoinedCall } from '../../room/records'
import { CallSession, type MediaRoomEvents } from './CallSession'

const [GENERAL, BOARD] = ['general', 'board'] as [ChannelId, ChannelId]
const BEAT_MS = 20_000

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
const refusal = (code: string) => new ConvexError({ code, message: 'No.' })

/** `did` tells in order what the session did to the room, the media and the person. */
function openSession() {
  const did: string[] = []
  const rooms: MediaRoomEvents[] = []
  const heartbeat = vi.fn(async () => {})
  const enableMicrophone = vi.fn(async () => {})
  let joins = 0
  let refused: string | undefined
  let liveCall = 'call'
  let line: Promise<unknown> | undefined
  const session = new CallSession({
    api: {
      async join(_channelId, callId) {
        if (line) await line
        if (refused || (callId && callId !== liveCall)) throw refusal(refused ?? 'conflict')
        const participationId = `join${++joins}`
        await new Promise((resolve) => setTimeout(resolve, 10))
        return { callId: liveCall, participationId, url: '', token: '' } as JoinedCall
      },
      async leave(id) {
        if (line) await line
        did.push(`left ${id}`)
      },
      heartbeat,
    },
    createZozu(events) {
      const number = rooms.push(events)
      return { connect: async () => {}, enableMicrophone, disconnect: async () => void did.push(`closed ${number}`) }
    },
    onState() {},
    onError: () => did.push('error'),
    onRejoined: () => did.push('rejoined'),
    onRemoved: () => did.push('removed'),
    cue: (name) => did.push(`cue ${name}`),
    log() {},
  })
  async function join(channelId = GENERAL) {
    void session.join(channelId)
    await pass(10)
  }
  const refuseJoins = (code: string) => {
    refused = code
  }
  /** Nothing reaches the room before the answered function is called. */
  function cutLine() {
    let reach = () => {}
    line = new Promise<void>((resolve) => {
      reach = resolve
    })
    return reach
  }
  const beginAnew = () => {
    liveCall = 'next call'
  }
  return { session, did, rooms, heartbeat, enableMicrophone, join, refuseJoins, cutLine, beginAnew }
}

it('a join that is cancelled before the room answers is left once, and opens nothing', async () => {
  const { session, did, rooms } = openSession()
  void session.join(GENERAL)
  await session.leave()
  expect(session.state.status).toBe('idle')
  await pass(10)
  expect([did, rooms]).toEqual([['left join1'], []])
})

it('switching leaves the old call, whose late events then change nothing', async () => {
  const { session, did, rooms, join } = openSession()
  await join()
  await join()
  await join(BOARD)
  rooms[0]?.onDisconnected({ reason: 'SIGNAL_CLOSE', final: false })
  await pass(10)
  expect(did).toEqual(['cue join', 'left join1', 'closed 1', 'cue leave', 'cue join'])
  expect(session.state).toMatchObject({ status: 'connected', channelId: BOARD })
})

it("a microphone that won't open ends the join, in the room too", async () => {
  const { session, did, enableMicrophone, join } = openSession()
  enableMicrophone.mockRejectedValue(new Error('Permission denied'))
  await join()
  expect([did, session.state.status]).toEqual([['cue join', 'error', 'left join1', 'closed 1'], 'idle'])
})

it.each([
  ['not_found', ['closed 1', 'removed'], 'idle'],
  ['forbidden', ['closed 1', 'removed'], 'idle'],
  ['conflict', ['closed 1', 'rejoined'], 'connected'],
])('a beat refused with %s leads to %j', async (code, expected, status) => {
  const { session, did, heartbeat, join } = openSession()
  await join()
  heartbeat.mockRejectedValueOnce(refusal(code))
  await pass(BEAT_MS + 10)
  expect([did.slice(1), session.state.status]).toEqual([expected, status])
})

it.each([
  [false, ['left join1', 'closed 1', 'rejoined']],
  [true, ['closed 1']],
])('a disconnect that is final: %s leads to %j', async (final, expected) => {
  const { did, rooms, join } = openSession()
  await join()
  rooms[0]?.onDisconnected({ reason: 'ANY', final })
  await pass(10)
  expect(did.slice(1)).toEqual(expected)
})

it('says that the member was removed when the room refuses them after a drop', async () => {
  const { session, did, rooms, join, refuseJoins } = openSession()
  await join()
  refuseJoins('not_found')
  rooms[0]?.onDisconnected({ reason: 'PARTICIPANT_REMOVED', final: false })
  await pass(10)
  expect([did.slice(1), session.state.status]).toEqual([['left join1', 'closed 1', 'removed'], 'idle'])
})

describe('out of touch for', () => {
  // The clock goes on in a sleep, and no timer runs.
  const sleep = (ms: number) => vi.setSystemTime(Date.now() + ms)

  it.each([
    [50, 'next call', 'rejoined'],
    [70, 'call', 'rejoined'],
    [70, 'next call', 'removed'],
  ])('%i s, it finds the %s and is %s, whatever tells of it first', async (seconds, found, outcome) => {
    for (const first of ['a beat', 'an old beat', 'the media room', 'the media room before the sleep']) {
      const { session, did, rooms, heartbeat, join, cutLine, beginAnew } = openSession()
      await join()
      if (found !== 'call') beginAnew()
      const drop = () => rooms[0]?.onDisconnected({ reason: 'ANY', final: false })
      const reach = cutLine()
      if (first === 'the media room before the sleep') drop()
      if (first === 'an old beat') {
        heartbeat.mockReturnValueOnce(new Promise((resolve) => setTimeout(resolve, 1)))
        session.catchUp('online')
        await pass()
      }
      sleep(seconds * 1000)
      reach()
      if (first === 'the media room') drop()
      heartbeat.mockRejectedValueOnce(refusal('conflict'))
      await pass(1)
      session.catchUp('resume')
      await pass(20)
      const status = outcome === 'removed' ? 'idle' : 'connected'
      expect([first, did.at(-1), session.state.status]).toEqual([first, outcome, status])
      await session.dispose()
    }
  })

  it('a minute, it enters no call that was asked for before', async () => {
    const { session, did, rooms, join, cutLine } = openSession()
    const reach = cutLine()
    await join()
    sleep(60_000)
    reach()
    await pass(10)
    expect([did, rooms, session.state.status]).toEqual([['removed', 'left join1'], [], 'idle'])
  })
})

it('gives up at the fifth drop in five minutes, and a join that is asked for starts afresh', async () => {
  const { session, did, heartbeat, join } = openSession()
  heartbeat.mockRejectedValue(refusal('conflict'))
  await join()
  await pass(6 * BEAT_MS)
  expect([did.filter((each) => each === 'rejoined').length, session.state.status]).toEqual([4, 'idle'])
  await join()
  await pass(BEAT_MS + 10)
  expect(session.state.status).toBe('connected')
})

it('tries a failed beat again after 2, 4, 8 and 8 seconds, and at once when asked to catch up', async () => {
  const { session, heartbeat, join } = openSession()
  const times: number[] = []
  await join()
  const start = Date.now()
  heartbeat.mockImplementation(async () => {
    if (times.push((Date.now() - start) / 1000) < 5) throw new Error('Failed to fetch')
  })
  await pass(43_000)
  session.catchUp('online')
  await pass()
  await session.dispose()
  await join()
  await pass(2 * BEAT_MS)
  expect(times).toEqual([20, 22, 26, 34, 42, 43])
})
