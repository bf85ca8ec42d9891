import { startTestHost } from '@varlo/room-host/testing'
import type { FunctionArgs } from 'convex/server'
import { describe, expect, it, onTestFinished } from 'vitest'
import { startHyperbeam } from '../../../stand-ins/hyperbeam/testing'
import { api } from '../convex/_generated/api'
import { DAY_MS, MINUTE_MS } from '../convex/lib/durations'
import type { Scope } from '../convex/lib/scopes'
import { addAgentWithKey, makeTeam, openRoom, refusalOf, type TestMember } from '.'

const LIMITS = { mostOpenAccess: 'open', maxLive: 2, idleMinutes: 10, longestMinutes: 10 } as const

/** Ana is the admin. Ben starts browsers, in a private channel of all three. */
async function browsing() {
  const service = await startHyperbeam()
  const room = await openRoom({ env: service.env })
  const { ana, ben, cleo } = await makeTeam(room, ['Ana', 'Ben', 'Cleo'])
  const memberIds = [ben.memberId, cleo.memberId]
  const channelId = await ana.mutation(api.channels.createPrivate, { name: 'launch', memberIds })

  async function start(args: Partial<FunctionArgs<typeof api.browsers.start>> = {}) {
    const { browserId } = await ben.mutation(api.browsers.start, { channelId, access: 'drive', ...args })
    await room.advance(0)
    const session = service.sessions.at(-1) ?? expect.fail()
    /** As the service would ask. */
    async function authorize(ticket: string, userId: string, bearer = session.settings.auth?.value.bearer) {
      const body = JSON.stringify({ user_id: userId, userdata: { ticket } })
      const asking = { method: 'POST', headers: { authorization: `Bearer ${bearer}` }, body }
      return (await (await room.fetch('/hyperbeam/authorize', asking)).json()).authorized
    }
    async function connect(member: TestMember) {
      const { ticket } = await member.mutation(api.browsers.join, { browserId })
      session.viewers.set(member.name, { mayControl: false, send() {} })
      expect(await authorize(ticket, member.name)).toBe(true)
      await room.advance(0)
    }
    const drivers = () => [...session.viewers].flatMap(([name, { mayControl }]) => (mayControl ? [name] : []))
    return { browserId, session, authorize, connect, drivers, shown: () => ana.query(api.browsers.get, { browserId }) }
  }
  return { service, room, ana, ben, cleo, channelId, start }
}

describe('control', () => {
  it.each([
    ['watch', 'forbidden', 'forbidden', 'forbidden', 'forbidden'],
    ['suggest', 'accepted', 'forbidden', 'forbidden', 'forbidden'],
    ['drive', 'accepted', 'accepted', 'forbidden', 'accepted'],
    ['open', 'accepted', 'conflict', 'accepted', 'accepted'],
  ] as const)('at %s: suggesting is %s, asking %s, taking %s, being handed it %s', async (access, ...expected) => {
    const { ana, ben, cleo, start } = await browsing()
    const { browserId } = await start({ access })
    const suggested = await refusalOf(cleo.mutation(api.browsers.suggestUrl, { browserId, url: 'example.com' }))
    const asked = await refusalOf(cleo.mutation(api.browsers.requestWheel, { browserId }))
    const handed = await refusalOf(ben.mutation(api.browsers.passWheel, { browserId, to: ana.memberId }))
    expect([suggested, asked, await refusalOf(cleo.mutation(api.browsers.takeWheel, { browserId })), handed]).toEqual(
      expected,
    )
    expect(await refusalOf(cleo.mutation(api.browsers.setAccess, { browserId, access: 'watch' }))).toBe('forbidden')
  })

  it('is asked of whoever has it, also when they look elsewhere', async () => {
    const { ben, cleo, channelId, start } = await browsing()
    const { browserId } = await start()
    await cleo.mutation(api.browsers.requestWheel, { browserId })
    const waitingOn = (member: TestMember) => member.query(api.browsers.controlRequests, {})
    expect(await waitingOn(ben)).toMatchObject([{ channelId, from: { name: 'Cleo' } }])
    await ben.mutation(api.browsers.passWheel, { browserId, to: cleo.memberId })
    expect([await waitingOn(ben), await waitingOn(cleo)]).toEqual([[], []])
  })

  it('reaches the next driver only once the service has taken it from the last', async () => {
    const { service, room, ben, cleo, start } = await browsing()
    const { browserId, connect, drivers } = await start()
    await connect(ben)
    await connect(cleo)
    expect(drivers()).toEqual(['Ben'])
    service.behaviour.trouble = ({ body }) => (body.includes('Ben') ? { status: 500 } : undefined)
    await ben.mutation(api.browsers.passWheel, { browserId, to: cleo.memberId })
    await room.advance(20_000)
    expect(drivers()).toEqual(['Ben'])
    service.behaviour.trouble = undefined
    await room.advance(15_000)
    expect(drivers()).toEqual(['Cleo'])
  })

  it('goes back to the starter although the service fails to put a removed driver out', async () => {
    const { service, room, ana, ben, cleo, channelId, start } = await browsing()
    const { browserId, session, connect, drivers } = await start({ access: 'open' })
    await connect(ben)
    await connect(cleo)
    await cleo.mutation(api.browsers.takeWheel, { browserId })
    await room.advance(0)
    service.behaviour.trouble = ({ body }) => (body === '["Cleo"]' ? { status: 500 } : undefined)
    await ana.mutation(api.channels.removeMember, { channelId, memberId: cleo.memberId })
    await room.advance(0)
    expect([drivers(), session.viewers.has('Cleo')]).toEqual([['Ben'], true])
    service.behaviour.trouble = undefined
    await room.advance(15_000)
    expect(session.viewers.has('Cleo')).toBe(false)
  })

  it("is lowered by an admin and by the team's limit, and opened up only by the starter", async () => {
    const { ana, ben, start } = await browsing()
    const { browserId, shown } = await start({ access: 'open' })
    await ana.mutation(api.browsers.setAccess, { browserId, access: 'drive' })
    expect(await refusalOf(ana.mutation(api.browsers.setAccess, { browserId, access: 'open' }))).toBe('forbidden')
    await ana.mutation(api.browsers.setSettings, { ...LIMITS, mostOpenAccess: 'suggest' })
    expect(await shown()).toMatchObject({ access: 'suggest', loweredFrom: 'open' })
    expect(await refusalOf(ben.mutation(api.browsers.setAccess, { browserId, access: 'drive' }))).toBe('forbidden')
  })

  it.each([
    ['localhost:3000/a', 'https://localhost:3000/a'],
    [' http://example.com ', 'http://example.com/'],
    ['javascript:alert(1)', 'invalid'],
    ['file:///etc/passwd', 'invalid'],
  ])('opens "%s" as %s', async (url, expected) => {
    const { room, ben, start } = await browsing()
    const { browserId, session } = await start()
    const outcome = await refusalOf(ben.mutation(api.browsers.openUrl, { browserId, url }))
    await room.advance(0)
    expect(session.history[0] ?? outcome).toBe(expected)
  })
})

it('a ticket works once, for two minutes, and not for someone who has lost the channel', async () => {
  const { room, ana, ben, cleo, channelId, start } = await browsing()
  const { browserId, session, authorize, connect, drivers, shown } = await start({ access: 'open' })
  const ticketOf = async (member: TestMember) => (await member.mutation(api.browsers.join, { browserId })).ticket
  const [once, late] = [await ticketOf(ana), await ticketOf(ana)]
  expect([await authorize(once, 'a', 'guessed'), await authorize(once, 'a'), await authorize(once, 'b')]).toEqual([
    false,
    true,
    false,
  ])
  await room.advance(2 * MINUTE_MS)
  expect(await authorize(late, 'c')).toBe(false)

  await connect(ben)
  await connect(cleo)
  await cleo.mutation(api.browsers.takeWheel, { browserId })
  const spare = await ticketOf(cleo)
  await ana.mutation(api.channels.removeMember, { channelId, memberId: cleo.memberId })
  await room.advance(0)
  expect([await authorize(spare, 'd'), session.viewers.has('Cleo'), drivers()]).toEqual([false, false, ['Ben']])
  expect(await shown()).toMatchObject({ driver: { name: 'Ben' }, watching: [{ name: 'Ben' }] })
  expect(await cleo.query(api.browsers.get, { browserId })).toBeNull()
  const stored = await room.run(({ db }) => db.query('browserSessions').collect())
  expect(JSON.stringify(stored)).not.toContain(session.adminToken)
})

it.each<[string, Scope[] | undefined, boolean, string[]]>([
  ['was revoked', undefined, false, ['Ben']],
  ['lost browsers.use', ['zozu.read'], false, ['Ben']],
  ['was revoked, though another key keeps it in control', undefined, true, []],
])('an agent is out of a browser at once when its key %s', async (_why, scopes, hasAnother, driving) => {
  const { room, ben, channelId, start } = await browsing()
  const { browserId, session, authorize, connect, drivers, shown } = await start({ access: 'open' })
  const { agentId, memberId, keyId, call } = await addAgentWithKey(room, ben, 'Scout', ['zozu.read', 'browsers.use'])
  await ben.mutation(api.channels.addMembers, { channelId, memberIds: [memberId] })
  if (hasAnother) await ben.mutation(api.agents.createKey, { agentId, name: 'b', scopes: ['browsers.use'] })
  await connect(ben)
  const [ticket, spare] = [await call('browsers.join', { browserId }), await call('browsers.join', { browserId })]
  session.viewers.set('Scout', { mayControl: false, send() {} })
  expect(await authorize(ticket.ticket, 'Scout')).toBe(true)
  await call('browsers.takeWheel', { browserId })
  await room.advance(0)
  expect(drivers()).toEqual(['Scout'])

  await (scopes
    ? ben.mutation(api.agents.setKeyScopes, { keyId, scopes })
    : ben.mutation(api.agents.revokeKey, { keyId }))
  await room.advance(0)
  expect([session.viewers.has('Scout'), drivers(), await authorize(spare.ticket, 'late')]).toEqual([
    false,
    driving,
    false,
  ])
  expect((await shown())?.driver.name).toBe(hasAnother ? 'Scout' : 'Ben')
})

describe('a browser ends, at the service too', () => {
  it('five minutes after its last watcher, and counts against the limit until the service lets go', async () => {
    const { service, room, ana, ben, channelId, start } = await browsing()
    await ana.mutation(api.browsers.setSettings, { ...LIMITS, maxLive: 1 })
    const { session, shown } = await start()
    service.behaviour.trouble = ({ method }) => (method === 'DELETE' ? { status: 503 } : undefined)
    await room.advance(5 * MINUTE_MS)
    expect(await shown()).toMatchObject({ status: 'stopping', endReason: 'nobody_connected' })
    expect(await refusalOf(ben.mutation(api.browsers.start, { channelId, access: 'watch' }))).toBe('conflict')
    service.behaviour.trouble = undefined
    await room.advance(15_000)
    expect([(await shown())?.status, session.isOver]).toEqual(['ended', true])
  })

  it('at its longest time, with the minutes of its watchers counted', async () => {
    const { room, ana, ben, start } = await browsing()
    await ana.mutation(api.browsers.setSettings, LIMITS)
    const { browserId, session, shown } = await start()
    for (let beats = 0; beats < 20; beats++) {
      for (const member of [ana, ben]) await member.mutation(api.browsers.watch, { browserId })
      await room.advance(30_000)
    }
    expect([(await shown())?.endReason, session.isOver]).toEqual(['longest_session', true])
    expect(await ana.query(api.browsers.settings, {})).toMatchObject({ minutesThisMonth: 20, live: 0 })
  })

  it('when nobody has watched it while a real room was down', async () => {
    const service = await startHyperbeam()
    const host = await startTestHost({ env: service.env })
    onTestFinished(() => host.stop())
    const { ana } = await makeTeam(host, ['Ana'])
    const channelId = await ana.mutation(api.channels.create, { name: 'launch' })
    const browser = await ana.mutation(api.browsers.start, { channelId, access: 'drive' })
    const shown = () => ana.query(api.browsers.get, browser)
    await expect.poll(shown, { timeout: 20_000 }).toMatchObject({ status: 'live' })

    const later = `const{now}=Date;Date.now=()=>now()+${6 * MINUTE_MS}`
    await host.restart({ processEnv: { NODE_OPTIONS: `--import=data:text/javascript,${later}` } })
    await expect.poll(() => service.sessions, { timeout: 20_000 }).toMatchObject([{ isOver: true }])
    await expect.poll(shown, { timeout: 20_000 }).toMatchObject({ status: 'ended', endReason: 'nobody_connected' })
  })

  it('when the service has no way to put out someone who lost the channel', async () => {
    const { service, room, ana, ben, cleo, channelId, start } = await browsing()
    const { session, connect, shown } = await start()
    await connect(ben)
    await connect(cleo)
    service.behaviour.trouble = ({ path }) => (path.endsWith('/kick') ? { status: 404 } : undefined)
    await ana.mutation(api.channels.removeMember, { channelId, memberId: cleo.memberId })
    await room.advance(MINUTE_MS)
    expect([(await shown())?.status, session.isOver]).toEqual(['ended', true])
  })

  it('when it is ended while it starts, when the service ends it, and when it never starts', async () => {
    const { service, room, ana, ben, cleo, channelId, start } = await browsing()
    const gate = new AbortController()
    service.behaviour.trouble = () =>
      new Promise((resolve) => gate.signal.addEventListener('abort', () => resolve(undefined)))
    const early = await ben.mutation(api.browsers.start, { channelId, access: 'drive' })
    expect(await refusalOf(cleo.mutation(api.browsers.end, early))).toBe('forbidden')
    await ana.mutation(api.browsers.end, early)
    service.behaviour.trouble = undefined
    gate.abort()
    await room.advance(0)
    expect(service.sessions).toMatchObject([{ isOver: true }])
    expect(await ana.query(api.browsers.get, early)).toMatchObject({ status: 'ended', endedBy: { name: 'Ana' } })

    const lost = await start()
    lost.session.end('absolute')
    await room.advance(MINUTE_MS)
    expect(await lost.shown()).toMatchObject({ status: 'ended', endReason: 'timed_out' })

    service.behaviour.trouble = () => ({ status: 500 })
    const failed = await start({ newSavedLogin: { name: 'staging', keep: '7d' } })
    expect(await failed.shown()).toMatchObject({ endReason: 'failed', failReason: 'Hyperbeam answered 500.' })
    expect(await ana.query(api.savedLogins.list, { channelId })).toEqual([])
  })
})

describe('saved logins', () => {
  async function saved() {
    const scene = await browsing()
    const { room, ben, channelId } = scene
    const { browserId } = await scene.start({
      url: 'signed-in.example.com',
      newSavedLogin: { name: ' staging ', keep: '1d' },
    })
    const list = () => ben.query(api.savedLogins.list, { channelId })
    const { savedLoginId } = (await list())[0] ?? expect.fail()
    expect(await refusalOf(scene.start({ savedLoginId }))).toBe('conflict')
    await ben.mutation(api.browsers.end, { browserId })
    await room.advance(0)
    return { ...scene, savedLoginId, list, kept: () => [...scene.service.profiles.values()] }
  }

  it('are loaded in their channel alone, and once forgotten are overwritten after their browser has ended', async () => {
    const { service, room, ben, cleo, start, savedLoginId, kept } = await saved()
    const elsewhere = await cleo.mutation(api.channels.createPrivate, { name: 'mine', memberIds: [] })
    const stolen = cleo.mutation(api.browsers.start, { channelId: elsewhere, access: 'watch', savedLoginId })
    expect([await refusalOf(stolen), await refusalOf(cleo.mutation(api.savedLogins.forget, { savedLoginId }))]).toEqual(
      ['not_found', 'forbidden'],
    )
    const { browserId, session } = await start({ savedLoginId })
    expect(session.history).toEqual(['https://signed-in.example.com/'])

    await ben.mutation(api.savedLogins.forget, { savedLoginId })
    service.behaviour.trouble = ({ method }) => (method === 'POST' ? { status: 500 } : undefined)
    await ben.mutation(api.browsers.end, { browserId })
    await room.advance(0)
    expect([await refusalOf(start({ savedLoginId })), kept()]).toEqual(['conflict', [session.history]])
    service.behaviour.trouble = undefined
    await room.advance(MINUTE_MS)
    expect(kept()).toEqual([[]])
  })

  type Saved = Awaited<ReturnType<typeof saved>>
  it.each<[string, boolean, (scene: Saved) => Promise<unknown>]>([
    ['has left the team', true, ({ ana, ben }) => ana.mutation(api.members.remove, { memberId: ben.memberId })],
    [
      'was the last one in the channel',
      false,
      async ({ ana, ben, cleo, channelId }) => {
        for (const member of [ben, cleo, ana]) await member.mutation(api.channels.leave, { channelId })
      },
    ],
  ])('go, and end the browser that uses them, when whoever saved them %s', async (_when, staysSeen, happen) => {
    const scene = await saved()
    const { room, ana, cleo, channelId, savedLoginId, kept } = scene
    const { browserId } = await cleo.mutation(api.browsers.start, { channelId, access: 'drive', savedLoginId })
    await room.advance(0)
    await happen(scene)
    await room.advance(0)
    expect([scene.service.sessions.at(-1)?.isOver, kept()]).toEqual([true, [[]]])
    if (staysSeen) expect(await ana.query(api.browsers.get, { browserId })).toMatchObject({ endedBy: { name: 'Ben' } })
  })

  it('can be taken back from outside their channel, and from a browser that goes on with them', async () => {
    const { service, room, ana, ben, cleo, channelId, savedLoginId, kept } = await saved()
    const { browserId } = await cleo.mutation(api.browsers.start, { channelId, access: 'drive', savedLoginId })
    await room.advance(0)
    await ana.mutation(api.channels.removeMember, { channelId, memberId: ben.memberId })
    const mine = () => ben.query(api.savedLogins.mine, {})
    expect(await mine()).toMatchObject([{ savedLoginId, status: 'kept', channel: null, usedBy: browserId }])
    await ben.mutation(api.savedLogins.forget, { savedLoginId })
    expect(await mine()).toMatchObject([{ status: 'forgotten', usedBy: browserId }])
    await ben.mutation(api.browsers.end, { browserId })
    await room.advance(0)
    expect([service.sessions.at(-1)?.isOver, kept(), await mine()]).toEqual([true, [[]], []])
  })

  it('run out, counted from the last choice', async () => {
    const { room, ben, savedLoginId, list, kept } = await saved()
    await room.advance(DAY_MS / 2)
    await ben.mutation(api.savedLogins.setKeep, { savedLoginId, keep: '1d' })
    await room.advance(DAY_MS / 2)
    expect(await list()).toMatchObject([{ name: 'staging', status: 'kept', inUse: false }])
    await room.advance(DAY_MS / 2)
    expect([await list(), kept()]).toMatchObject([[{ status: 'forgotten', forgetReason: 'expired' }], [[]]])
  })
})
