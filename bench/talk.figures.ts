import { api } from '@varlo/backend/api'
import { makeTeam } from '@varlo/backend/testing'
import { type Person, startTestHost, type TestHost } from '@varlo/room-host/testing'
import type { ConvexClient } from 'convex/browser'
import { it, onTestFinished } from 'vitest'
import { connectClient } from '../packages/room-host/test/fixtureRoom'
import { percentile, report, timeEach } from './figures'

const MESSAGES = 10_000
const IN_FLIGHT = 100
const SAMPLES = 200

it("the room's share of a busy channel", async () => {
  const host = await startTestHost()
  onTestFinished(() => host.stop())
  const { ana, ben } = await makeTeam(host, ['Ana', 'Ben'])
  const [writer, reader] = [await windowOf(host, ana), await windowOf(host, ben)]
  const channelId = await ana.mutation(api.channels.create, { name: 'busy' })
  const post = (body: string) => writer.mutation(api.messages.post, { channelId, body })
  const firstPage = { channelId, paginationOpts: { numItems: 50, cursor: null } }
  const open = () =>
    Promise.all([
      ben.query(api.channels.list, {}),
      ben.query(api.messages.list, firstPage),
      ben.query(api.messages.unreadThreads, { channelId }),
    ])
  const fill = (count: number) =>
    timeEach(count / IN_FLIGHT, (round) =>
      Promise.all(Array.from({ length: IN_FLIGHT }, (_, index) => post(`The tide table ${round}.${index} is ready`))),
    )

  await fill(IN_FLIGHT)
  const small = { name: `of ${IN_FLIGHT}`, value: percentile(await timeEach(20, open), 50) }
  await fill(MESSAGES - IN_FLIGHT)
  const opening = percentile(await timeEach(20, open), 50)
  report({ name: 'Opening a channel of 10,000 unread, p50', value: opening, unit: 'ms', atMost: 100, baseline: small })

  const search = (query: string) => timeEach(10, () => ben.query(api.messages.search, { query, sort: 'newest' }))
  const rare = { name: 'a word in none', value: percentile(await search('kelp'), 50) }
  const searching = percentile(await search('tide'), 50)
  report({
    name: 'Searching for a word in all of them, p50',
    value: searching,
    unit: 'ms',
    atMost: 200,
    baseline: rare,
  })

  const unwatched = {
    name: 'a post that nobody watches',
    value: percentile(await timeEach(SAMPLES, () => post('hi')), 95),
  }
  let onSight = () => {}
  for (const client of [writer, reader]) {
    client.onUpdate(api.channels.list, {}, () => {})
    client.onUpdate(api.messages.list, firstPage, () => client === reader && onSight())
  }
  await Promise.all([writer, reader].map((client) => client.query(api.messages.list, firstPage)))
  const sightings = await timeEach(SAMPLES, () =>
    Promise.all([new Promise<void>((seen) => (onSight = seen)), post('hi')]),
  )
  const value = percentile(sightings, 95)
  report({ name: 'A post until another client has it, p95', value, unit: 'ms', atMost: 35, baseline: unwatched })
})

async function windowOf(host: TestHost, { name, email }: Person): Promise<ConvexClient> {
  const token = await host.signIn(name, email)
  const client = connectClient(host)
  client.setAuth(async () => token)
  return client
}
