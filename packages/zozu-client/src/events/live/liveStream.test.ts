import { once } from 'node:events'
import { api } from '@varlo/backend/api'
import { type EventOccurrence, MESSAGE_EVENT } from '@varlo/protocol/mcp/events'
import { expect, it, onTestFinished, vi } from 'vitest'
import { ZozuClient } from '../../client/zozuClient'
import { agentInRoom } from '../../testing/agentInRoom'
import { tailZozuEvents, waitForZozuEvents } from '../following'
import { pollZozuEvents } from '../poll'
import type { EventStreamSpec } from '../streamSpec'
import { streamZozuEvents } from './liveStream'

it('fills a gap that its watch no longer shows, also when the first polls fail and no further update comes', async () => {
  const {
    client: { url, key },
    ana,
    channelId,
    mention,
  } = await agentInRoom()
  let failuresLeft = 0
  const client = new ZozuClient({
    url,
    key,
    fetch: (...request) => (failuresLeft-- > 0 ? Promise.reject(new Error('Offline')) : fetch(...request)),
  })
  onTestFinished(() => client.close())
  const other = await ana.mutation(api.channels.create, { name: 'other' })
  // As after a lost connection, the watch's first update comes late.
  const watch = vi.spyOn(client, 'watch').mockImplementationOnce(() => () => {})
  const stop = new AbortController()
  const heard: unknown[] = []
  const outcome = streamZozuEvents(
    client,
    { name: MESSAGE_EVENT, arguments: { channelId }, signal: stop.signal },
    {
      onActive: ({ cursor }) => heard.push(cursor),
      onEvent: ({ data }) => heard.push(data.preview),
      onTransientError: ({ code }) => heard.push(code),
    },
  )
  const held = await vi.waitUntil(() => watch.mock.calls[0], 20_000)
  const numbers = Array.from({ length: 60 }, (_, index) => index)
  for (const number of numbers) await mention(String(number))
  await mention('elsewhere', { channelId: other })
  failuresLeft = 2
  client.watch(...held)

  await expect.poll(() => heard.length, { timeout: 20_000 }).toBe(63)
  expect(heard).toEqual(['addr:0', -32603, -32603, ...numbers.map((number) => `@Scout ${number}`)])
  stop.abort()
  const { cursor } = await outcome
  expect((await pollZozuEvents(client, { name: MESSAGE_EVENT, cursor })).events).toEqual([])

  const lookBack = await pollZozuEvents(client, { name: MESSAGE_EVENT, maxAgeMs: 600_000, maxEvents: 10 })
  expect([lookBack.events.length, lookBack.cursor, lookBack.hasMore]).toEqual([10, lookBack.events[9]?.cursor, true])
})

it('lets writers know what an agent has heard, and nothing else', async () => {
  const { client, ben, mention, channelId } = await agentInRoom()
  const elsewhere = await ben.mutation(api.channels.create, { name: 'ferry' })
  const messageIds = [await mention('before')]
  const post = async () => {
    messageIds.push(await mention('elsewhere, now', { channelId: elsewhere }), await mention('later'))
    messageIds.push(await mention('now'), await mention('now too'))
  }
  let posting: Promise<void> | undefined
  const spec: EventStreamSpec = { name: MESSAGE_EVENT, channelId, filter: { text: 'now' } }
  const onActive = () => {
    posting = post()
  }
  const { events } = await waitForZozuEvents(client, spec, { onActive })
  expect(events).toMatchObject([{ data: { preview: '@Scout now' } }])
  await posting
  const messages = await Promise.all(messageIds.map((messageId) => ben.query(api.messages.get, { messageId })))
  const standings = messages.map((message) => message?.deliveries?.[0]?.status)
  expect(standings).toEqual(['waiting', 'waiting', 'waiting', 'seen', 'waiting'])
})

it('hands over all that waited while the room is slow to note what was heard', async () => {
  const { client: quick, ben, mention } = await agentInRoom()
  const gate = new AbortController()
  const opened = once(gate.signal, 'abort')
  const client = new ZozuClient({
    url: quick.url,
    key: quick.key,
    fetch: async (address, request) => {
      if (!String(request?.body).includes('"isLook":true')) await opened
      return fetch(address, request)
    },
  })
  onTestFinished(() => client.close())
  let messageId = await mention('0')
  for (let count = 1; count < 52; count++) messageId = await mention(String(count))
  const heard: EventOccurrence[] = []
  const stop = new AbortController()
  const spec: EventStreamSpec = { name: MESSAGE_EVENT, after: 'addr:0' }
  const tail = tailZozuEvents(client, spec, (event) => heard.push(event), { signal: stop.signal })
  await expect.poll(() => heard.length, { timeout: 20_000 }).toBe(52)
  gate.abort()
  stop.abort()
  await tail
  expect(await ben.query(api.messages.get, { messageId })).toMatchObject({ deliveries: [{ status: 'seen' }] })
})
