/*
 * Runs the sharing of a Space from both ends: members call the backend's functions, while a test
 * machine plays the bridge, sending reports and yielding through `take` the orders the backend has
 * queued for it. `openSpace` brings a Space to the shared state and returns helpers bound to it,
 * so most tests start with Ben as sharer and driver. Order matters throughout, because `take`
 * empties the queue: an expectation on it covers just what was sent since the previous `take`.
 * Permissions, driver and views live in the backend, and the tests check that a change there
 * reaches the machine as a close or a driver change.
 */
import type { Access } from '@varlo/protocol'
import { describe, expect, it } from 'vitest'
import { api } from '../convex/_generated/api'
import { DAY_MS } from '../convex/lib/durations'
import type { Scope } from '../convex/lib/scopes'
import { addAgentWithKey, callOverHttp, openWorkshop, refusalOf, type TestMember } from '.'

const spaceRef = 'local:a'
/**
 * A grant offers one URL for each of these addresses, in this order, so a view test expects two.
 */
const gateway = ['http://127.0.0.1:3219', 'http://100.64.0.7:3219']
/**
 * Joined straight onto a gateway address, hence the leading slash; `#ticket=` follows it with
 * nothing in between.
 */
const path = `/v/${'k'.repeat(32)}/viewer/`

/** Ben shares it from his own machine. */
async function openSpace(access: Access = 'drive') {
  const workshop = await openWorkshop()
  const { ben, machine, machineId } = workshop
  // The machine has to report a Space before it can be shared; without this message `share`
  // refuses with `not_found`, as the first test below shows.
  await machine.send({ type: 'spaces_found', spaces: [{ spaceRef, name: 'Staging', os: 'linux' }] })
  const { spaceId } = await ben.mutation(api.spaces.share, { machineId, spaceRef, access })
  // Stands for the bridge's answer to `share_space`. It carries the gateway addresses from which
  // later grants build their URLs.
  await machine.send({ type: 'space_shared', spaceId, access, gateway })
  // Throws away the `share_space` order, so that a test's first `take` holds its own messages
  // alone.
  await machine.take()
  // Reads the Space as Ben, and fails the test instead of passing a null on.
  const shown = async () => (await ben.query(api.spaces.get, { spaceId })) ?? expect.fail()
  // Plays both sides of opening a view: the member asks, the machine receives the order and
  // reports the view ready. It takes from the machine's queue, so messages a test still wants to
  // see must be taken before calling it.
  async function view(member: TestMember) {
    await member.mutation(api.spaces.openView, { spaceId })
    const asked = (await machine.take()).at(-1)
    if (asked?.type !== 'open_space_view') return expect.fail()
    // Whether the view has input is the backend's decision; the machine just echoes it.
    const { viewId, interactive } = asked
    await machine.send({
      type: 'space_view_ready',
      spaceId,
      viewId,
      path,
      ticket: member.name,
      expiresAt: 1,
      interactive,
    })
    return viewId
  }
  // Gives null for a member who has asked for no view.
  const grantOf = (member: TestMember) => member.query(api.spaces.myView, { spaceId })
  return { ...workshop, spaceId, shown, view, grantOf }
}

describe('a Space', () => {
  it('is shared once, by whoever the machine belongs to, within its limit', async () => {
    // The machine allows at most `suggest` while Ben asks for `open`, so the order to the machine
    // below must carry the lowered access.
    const { ana, ben, machine, machineId } = await openWorkshop({ limits: { mostOpenAccess: 'suggest' } })
    const asked = { machineId, spaceRef, access: 'open' } as const
    expect(await refusalOf(ben.mutation(api.spaces.share, asked))).toBe('not_found')
    await machine.send({ type: 'spaces_found', spaces: [{ spaceRef, name: 'Staging' }] })
    expect(await refusalOf(ana.mutation(api.spaces.share, asked))).toBe('forbidden')
    const { spaceId } = await ben.mutation(api.spaces.share, asked)
    // Sharing again returns the same id, and the single message expected next shows that the
    // repeat sent the machine nothing.
    expect(await ben.mutation(api.spaces.share, asked)).toEqual({ spaceId })
    expect(await machine.take()).toMatchObject([{ type: 'share_space', spaceId, access: 'suggest' }])
    expect(await ana.query(api.spaces.found, { machineId })).toMatchObject([{ spaceId, state: 'running' }])

    // A failed share also ends the run that was made for it, with the machine's reason kept on the
    // run.
    await machine.send({ type: 'space_share_failed', spaceId, reason: 'unreachable' })
    const { runId, status } = (await ana.query(api.spaces.get, { spaceId })) ?? expect.fail()
    expect(status).toBe('failed')
    expect(await ana.query(api.runs.get, { runId })).toMatchObject({
      spaceId,
      state: 'failed',
      failReason: 'unreachable',
    })
  })

  it('gives each member a view of their own, and closes the one with input when control moves', async () => {
    const { ana, ben, cleo, machine, spaceId, view, grantOf, shown } = await openSpace()
    // The calls run in order, Ben's first, and just his view's id is kept. He is driving, so his
    // view has input and Cleo's does not.
    const [bens] = [await view(ben), await view(cleo)]
    // The ticket was set to the member's name in `view`, so these URLs prove that Cleo was given
    // her own.
    const urls = gateway.map((address) => `${address}${path}#ticket=${cleo.name}`)
    expect(await grantOf(cleo)).toEqual({ status: 'ready', interactive: false, urls })
    expect(await grantOf(ana)).toBeNull()

    await ben.mutation(api.spaces.passWheel, { spaceId, to: ana.memberId })
    // Exactly two orders: Cleo's view without input gets no close, and her grant stays ready.
    expect(await machine.take()).toMatchObject([
      { type: 'close_space_view', viewId: bens },
      { type: 'space_driver_changed' },
    ])
    expect(await grantOf(ben)).toMatchObject({ status: 'closed', closedReason: 'wheel_moved', urls: [] })
    expect(await grantOf(cleo)).toMatchObject({ status: 'ready' })
    // The machine's report for Ben's closed view arrives late. It must not bring the view back, so
    // the backend answers with a second close.
    await machine.send({
      type: 'space_view_ready',
      spaceId,
      viewId: bens,
      path,
      ticket: 'late',
      expiresAt: 1,
      interactive: true,
    })
    expect(await machine.take()).toMatchObject([{ type: 'close_space_view', viewId: bens }])
    // When the machine turns the new driver down, control returns to Ben, who held it before.
    await machine.send({ type: 'space_rejected', spaceId, memberId: ana.memberId, reason: 'driver_change_rejected' })
    expect((await shown()).driver?.memberId).toBe(ben.memberId)
  })

  it('gives no view with input to a key that only reads, though its agent is in control', async () => {
    const { room, ben, machine, spaceId } = await openSpace()
    const { agentId, memberId, call } = await addAgentWithKey(room, ben, 'Scout', ['zozu.read'])
    // Makes the agent the driver, so that what decides about input is the scope of the key and not
    // who is in control.
    await ben.mutation(api.spaces.passWheel, { spaceId, to: memberId })
    await call('spaces.openView', { spaceId })
    const scopes: Scope[] = ['zozu.read', 'spaces.drive']
    // A second key for the same agent, this time with `spaces.drive`; its view is the one expected
    // to have input.
    const { secret } = await ben.mutation(api.agents.createKey, { agentId, name: 'Driving', scopes })
    await callOverHttp(room, secret, 'spaces.openView', { spaceId })
    // The queue also holds the order about the change of driver, which this test leaves aside.
    const opened = (await machine.take()).filter(({ type }) => type === 'open_space_view')
    expect(opened).toMatchObject([{ interactive: false }, { interactive: true }])
    // The reading key gets null although its agent has just opened a view with the other key, so a
    // view with input does not pass from one key to another.
    expect(await call('spaces.myView', { spaceId })).toBeNull()
  })

  it.each<[string, Scope[] | undefined]>([
    ['is revoked', undefined],
    ['loses spaces.drive', ['zozu.read']],
  ])('is out of the hands of an agent at once when its key %s', async (_why, scopes) => {
    const { room, ben, machine, spaceId, shown } = await openSpace('open')
    const { keyId, call } = await addAgentWithKey(room, ben, 'Scout', ['zozu.read', 'spaces.drive'])
    await call('spaces.takeWheel', { spaceId })
    await call('spaces.openView', { spaceId })
    const opened = (await machine.take()).at(-1)
    if (opened?.type !== 'open_space_view') return expect.fail()
    // A row without scopes revokes the key; the other row leaves the key alive but takes
    // `spaces.drive` from it.
    await (scopes
      ? ben.mutation(api.agents.setKeyScopes, { keyId, scopes })
      : ben.mutation(api.agents.revokeKey, { keyId }))
    // The clock is not advanced here, so both orders have to follow from the change to the key
    // itself.
    expect(await machine.take()).toMatchObject([
      { type: 'close_space_view', viewId: opened.viewId },
      { type: 'space_driver_changed' },
    ])
    // Control is left with nobody; it does not fall back to Ben.
    expect((await shown()).driver).toBeUndefined()
  })

  type Opened = Awaited<ReturnType<typeof openSpace>>
  it.each<[string, (opened: Opened) => Promise<unknown>]>([
    ['leaves the team', ({ ana, cleo }) => ana.mutation(api.members.remove, { memberId: cleo.memberId })],
    ['falls silent', ({ room }) => room.advance(46_000)],
    [
      "can't see the task that it is filed under",
      async ({ room, ben, cleo, machineId, shown }) => {
        // With no members named, this channel is Ben's alone, and Cleo stays outside it.
        const channelId = await ben.mutation(api.channels.createPrivate, { name: 'board', memberIds: [] })
        const taskId = await ben.mutation(api.tasks.create, { title: 'Plan' })
        // Patched directly, so the task lies in the private channel before the run is filed under
        // it.
        await room.run((ctx) => ctx.db.patch(taskId, { channelId }))
        await ben.mutation(api.runs.file, { runId: (await shown()).runId, taskId })
        expect(await cleo.query(api.spaces.found, { machineId })).toEqual([])
      },
    ],
  ])('is cut off at its gateway from a watcher who %s', async (_when, happen) => {
    const opened = await openSpace()
    const viewId = await opened.view(opened.cleo)
    await happen(opened)
    // Moves no time, but lets work that is already due run before the queue is read.
    await opened.room.advance(0)
    expect(await opened.machine.take()).toMatchObject([{ type: 'close_space_view', viewId }])
    expect((await opened.shown()).watching).toEqual([])
  })

  it('goes back to its sharer, the only one whom its bridge takes, when the machine is set to View', async () => {
    const { room, ben, cleo, machine, machineId } = await openWorkshop()
    const { secret } = await addAgentWithKey(room, ben, 'Scout', ['zozu.read', 'machines.manage'])
    await machine.send({ type: 'spaces_found', spaces: [{ spaceRef, name: 'Staging' }] })
    // The agent shares Ben's machine with its own key, which makes Scout the sharer and not Ben.
    await callOverHttp(room, secret, 'spaces.share', { machineId, spaceRef, access: 'open' })
    const { spaceId } = (await ben.query(api.spaces.list, { machineId }))[0] ?? expect.fail()
    await cleo.mutation(api.spaces.takeWheel, { spaceId })
    await ben.mutation(api.machines.updateSettings, { machineId, mostOpenAccess: 'watch' })
    // Cleo held the wheel, yet lowering the machine to `watch` hands it to Scout. The access asked
    // for at first is kept as `loweredFrom`.
    const lowered = { access: 'watch', loweredFrom: 'open', driver: { name: 'Scout' } }
    expect(await ben.query(api.spaces.get, { spaceId })).toMatchObject(lowered)
    // Even Ben, to whom the machine belongs, is refused now.
    expect(await refusalOf(ben.mutation(api.spaces.takeWheel, { spaceId }))).toBe('forbidden')
  })

  it("takes only its driver's actions, and keeps a screenshot for a day", async () => {
    const { room, ben, cleo, machine, spaceId } = await openSpace()
    const asked = { spaceId, action: { kind: 'screenshot' } } as const
    expect(await refusalOf(cleo.mutation(api.spaces.act, asked))).toBe('forbidden')
    const { actionId } = await ben.mutation(api.spaces.act, asked)
    // The image travels as base64, and the file served later must hold the decoded text.
    const screenshot = { image: btoa('picture'), format: 'jpeg', width: 4, height: 3 } as const
    await machine.send({ type: 'space_action_result', spaceId, actionId, ok: true, screenshot })
    await room.advance(0)
    const result = () => ben.query(api.spaces.actionResult, { actionId })
    // The room's `fetch` is given a path, so the host is dropped from the URL.
    const { pathname } = new URL((await result()).screenshot?.url ?? '')
    expect(await (await room.fetch(pathname)).text()).toBe('picture')
    await room.advance(DAY_MS)
    // After a day the action is still listed as done, but without its screenshot, and the file's
    // old path answers 404.
    expect(await result()).toEqual({ status: 'done' })
    expect((await room.fetch(pathname)).status).toBe(404)
  })

  it.each<[string, (opened: Opened) => Promise<unknown>]>([
    ['its sharer stops it', ({ ben, spaceId }) => ben.mutation(api.spaces.stopSharing, { spaceId })],
    ['its run is stopped', async ({ ben, shown }) => ben.mutation(api.runs.stop, { runId: (await shown()).runId })],
    ['its machine stops sharing', ({ ben, machineId }) => ben.mutation(api.machines.stopSharing, { machineId })],
    ['its bridge restarts', ({ machine }) => machine.register()],
  ])('ends with its run, views and actions when %s', async (_when, end) => {
    const opened = await openSpace()
    const { ben, cleo, machine, spaceId, shown } = opened
    await opened.view(cleo)
    // Left unanswered on purpose: ending the Space has to fail an action that is still waiting.
    const { actionId } = await ben.mutation(api.spaces.act, { spaceId, action: { kind: 'type', text: 'a' } })
    expect(await refusalOf(cleo.mutation(api.spaces.stopSharing, { spaceId }))).toBe('forbidden')
    await end(opened)
    // Watching after the end must not put Cleo back on the list, and closing a view that is gone
    // must not throw.
    await cleo.mutation(api.spaces.watch, { spaceId })
    expect(await shown()).toMatchObject({ status: 'ended', watching: [] })
    expect(await opened.grantOf(cleo)).toBeNull()
    await cleo.mutation(api.spaces.closeView, { spaceId })
    expect(await ben.query(api.runs.get, { runId: (await shown()).runId })).toMatchObject({ state: 'stopped' })
    expect(await ben.query(api.spaces.actionResult, { actionId })).toMatchObject({ status: 'failed' })

    // Clears the orders that the ending caused, so that the reply to the late `space_shared`
    // stands alone. A bridge that reports an ended Space as shared is told to unshare it.
    await machine.take()
    await machine.send({ type: 'space_shared', spaceId, access: 'drive', gateway })
    expect(await machine.take()).toMatchObject([{ type: 'unshare_space', spaceId }])
  })
})
