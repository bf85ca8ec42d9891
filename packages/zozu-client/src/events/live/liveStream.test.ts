import { api } from '@varlo/backend/api'
import { type EventOccurrence, MESSAGE_EVENT } from '@varlo/protocol/mcp/events'
import { expect, it, onTestFinished, vi } from 'vitest'
import { ZozuClient } from '../../client/zozuClient'
import { agentInRoom } from '../../testing/agentInRoom'
import { pollZozuEvents } from '../poll'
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
  expect(await outcome).toEqual({ cursor: 'addr:61', terminated: false })

  const lookBack = await pollZozuEvents(client, { name: MESSAGE_EVENT, maxAgeMs: 600_000, maxEvents: 10 })
  expect([lookBack.events.length, lookBack.cursor, lookBack.hasMore]).toEqual([10, 'addr:10', true])
})

it('lets the writer know that an agent has heard a message which came while it waited', async () => {
  const { client, ben, mention } = await agentInRoom()
  const stop = new AbortController()
  const heard: unknown[] = []
  const stream = {
    onActive: () => heard.push('active'),
    onEvent: ({ data }: EventOccurrence) => heard.push(data.preview),
  }
  const outcome = streamZozuEvents(client, { name: MESSAGE_EVENT, signal: stop.signal }, stream)
  await expect.poll(() => heard, { timeout: 20_000 }).toEqual(['active'])
  const messageId = await mention('now')
  await expect.poll(() => heard, { timeout: 20_000 }).toEqual(['active', '@Scout now'])
  expect(await ben.query(api.messages.get, { messageId })).toMatchObject({ deliveries: [{ status: 'seen' }] })
  stop.abort()
  await outcome
})
