/*
 * Measures two costs of a browser that a channel shares: the time until a handover of control has
 * reached the service, and how often the list of browsers runs again while 100 members watch. The
 * first test works with a started host and real time. The second moves its room's clock by hand,
 * so two minutes of beats pass without the wait.
 */
import { api } from '@varlo/backend/api'
import { makeTeam, openRoom, type TestMember } from '@varlo/backend/testing'
import { startTestHost } from '@varlo/room-host/testing'
import { expect, it, onTestFinished, vi } from 'vitest'
import { startHyperbeam } from '../stand-ins/hyperbeam/testing'
import { percentile, report, timeEach } from './figures'

const PASSES = 40
const WATCHERS = 100
const BEAT_MS = 15_000
const PROMPTLY = { interval: 1, timeout: 20_000 }

it('control is passed', async () => {
  const service = await startHyperbeam()
  const host = await startTestHost({ env: service.env })
  onTestFinished(() => host.stop())
  const { ana, ben } = await makeTeam(host, ['Ana', 'Ben'])
  const channelId = await ana.mutation(api.channels.create, { name: 'launch' })
  const browser = await ana.mutation(api.browsers.start, { channelId, access: 'drive' })
  await expect.poll(() => ana.query(api.browsers.get, browser), PROMPTLY).toMatchObject({ status: 'live' })
  const connect = async (member: typeof ana) => {
    const { ticket } = await member.mutation(api.browsers.join, browser)
    return { member, viewer: await service.sessions[0]?.connect({ ticket }) }
  }
  let [from, to] = [await connect(ana), await connect(ben)]
  // Reads `from` and `to` anew at each look, so after a swap it checks the new roles. A missing
  // viewer never passes, and the wait then fails after 20 seconds.
  const settled = () =>
    vi.waitUntil(() => from.viewer?.mayControl === true && to.viewer?.mayControl === false, PROMPTLY)
  await settled()

  const samples = await timeEach(PASSES, async () => {
    // The names are swapped before the wait, so `from` is always the one who should hold control,
    // and the next round passes it back.
    await from.member.mutation(api.browsers.passWheel, { ...browser, to: to.member.memberId })
    ;[from, to] = [to, from]
    await settled()
  })
  const beats = await timeEach(PASSES, () => ana.mutation(api.browsers.watch, browser))
  report({
    name: 'Control passed until the service has the new permissions, p95',
    value: percentile(samples, 95),
    unit: 'ms',
    atMost: 300,
    baseline: { name: 'one call to the room', value: percentile(beats, 95) },
  })
})

it('100 watchers beat', async () => {
  const room = await openRoom({ env: (await startHyperbeam()).env })
  const names = Array.from({ length: WATCHERS }, (_, index) => `Member${index}`)
  // Takes `teamId` out, so that only members remain among the values.
  const { teamId: _teamId, ...people } = await makeTeam(room, names as [string])
  const members = Object.values<TestMember>(people)
  const starter = members[0] ?? expect.fail()
  const channelId = await starter.mutation(api.channels.create, { name: 'launch' })
  const browser = await starter.mutation(api.browsers.start, { channelId, access: 'drive' })
  await room.advance(0)
  for (const member of members) await member.mutation(api.browsers.join, browser)
  // The list needs watchers, or there would be nobody to run it again for.
  for (const member of members) await member.watch(api.browsers.list, { channelId })

  const listRunsOf = async (work: () => Promise<unknown>) => (await room.usageOf(work)).get('browsers:list')?.runs ?? 0
  const value = await listRunsOf(async () => {
    // Eight beats of 15,000 ms are the two minutes.
    for (let beat = 0; beat < 8; beat++) {
      await room.advance(BEAT_MS)
      for (const member of members) await member.mutation(api.browsers.watch, browser)
    }
  })
  const onLeaving = await listRunsOf(() => starter.mutation(api.browsers.leave, browser))
  // Shows that the counter sees runs at all. `?? 0` also gives 0 for a query it can't find, so a 0
  // for the beats would prove little without this.
  expect(onLeaving).toBeGreaterThan(0)
  report({
    name: 'Two minutes of beats of 100 watchers',
    value,
    unit: 'runs of the list',
    atMost: 0,
    baseline: { name: 'when one leaves', value: onLeaving },
  })
})
