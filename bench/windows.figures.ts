import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { makeTeam, type TestMember } from '@varlo/backend/testing'
import { type HostCaller, startTestHost, type TestHost } from '@varlo/room-host/testing'
import { ConvexClient } from 'convex/browser'
import { expect, it, onTestFinished, vi } from 'vitest'
import WebSocket from 'ws'
import { percentile, report, timeEach } from './figures'
import { FEW, newsQuery, type OpenChannel, windowQueries } from './openWindow'

const CHANNELS = 20
const OLD_MESSAGES = 60
const WINDOWS = 100
const SAMPLES = 40

type Member = TestMember<HostCaller>

it('a post in a channel that everyone has open', async () => {
  const host = await startTestHost()
  onTestFinished(() => host.stop())
  const names = Array.from({ length: WINDOWS }, (_, index) => `Member${index}`)
  const { teamId: _teamId, ...people } = await makeTeam(host, names as [string])
  const members = Object.values<Member>(people)
  const writer = members[0] as Member
  const channelIds = []
  for (let index = 0; index < CHANNELS; index++)
    channelIds.push(await writer.mutation(api.channels.create, { name: `topic-${index}` }))
  const channelId = channelIds[0] as Id<'channels'>
  const post = () => writer.mutation(api.messages.post, { channelId, body: 'The tide table for March is ready' })
  await timeEach(OLD_MESSAGES, post)
  const baseline = { name: 'a post that nobody watches', value: percentile(await timeEach(SAMPLES, post), 50) }

  const open = { channelIds, channelId, newestSeq: OLD_MESSAGES + SAMPLES }
  const windows: OpenWindow[] = []
  const bytesOf = () => windows.reduce((sum, { bytes }) => sum + bytes, 0)
  let posted = 0
  for (const [count, atMost] of [
    [1, 15],
    [50, 70],
    [WINDOWS, 140],
  ] as const) {
    while (windows.length < count) windows.push(await openWindow(host, members[windows.length] as Member, open))
    const allHave = (posts: number) => Promise.all(windows.map((window) => window.has(posts)))
    await allHave(posted)
    await vi.waitFor(() => expect(windows.every(({ isLoaded }) => isLoaded())).toBe(true), 60_000)
    const bytesBefore = bytesOf()
    const seen = await timeEach(SAMPLES, () => Promise.all([allHave(++posted), post()]))
    const name = `A post seen by the last of ${count} clients`
    report({ name, value: percentile(seen, 50), unit: 'ms', atMost, baseline })
    const kilobytes = (bytesOf() - bytesBefore) / SAMPLES / 1000
    report({ name: `${name}, sent`, value: kilobytes, unit: 'KB', atMost: 1.86 * count })
  }
})

interface OpenWindow {
  bytes: number
  isLoaded(): boolean
  /** Once so many posts have come since the channel was opened. */
  has(posts: number): Promise<void>
}

async function openWindow(host: TestHost, { name, email }: Member, open: OpenChannel): Promise<OpenWindow> {
  const token = await host.signIn(name, email)
  const loading = new Set<unknown>()
  let posts = 0
  let onPost = () => {}
  const window: OpenWindow = {
    bytes: 0,
    isLoaded: () => loading.size === 0,
    has: (awaited) =>
      new Promise((resolve) => {
        onPost = () => posts >= awaited && resolve()
        onPost()
      }),
  }
  class CountingSocket extends WebSocket {
    constructor(address: string) {
      super(address)
      this.on('message', (data: Buffer) => {
        window.bytes += data.length
      })
    }
  }
  const webSocketConstructor = CountingSocket as unknown as typeof globalThis.WebSocket
  const client = new ConvexClient(host.url, { logger: false, webSocketConstructor })
  onTestFinished(() => client.close())
  client.setAuth(async () => token)
  for (const request of windowQueries(open)) {
    loading.add(request)
    client.onUpdate(...request, () => loading.delete(request))
  }
  follow(open.newestSeq)
  return window

  function follow(after: number): void {
    let known = 0
    client.onUpdate(...newsQuery(open.channelId, after), ({ messages, lastSeq }) => {
      posts += messages.length - known
      known = messages.length
      if (known === FEW && lastSeq) follow(lastSeq)
      onPost()
    })
  }
}
