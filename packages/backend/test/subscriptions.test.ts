/*
 * Follows what an agent is told about mentions and runs, whether it polls over MCP or subscribes a
 * callback address to be pushed to. `teamWithAgent` sets up a team, an agent with a reading key
 * and a callback server; tests steer the server through `behaviour` and read what reached it from
 * `received`. Ana posts the mentions, and the room is then advanced by zero, so that work due at
 * once has run before anything is checked. Retries, lapses and endings come from moving the room's
 * clock, so the exact amounts matter.
 */
import { describe, expect, it } from 'vitest'
import { api, internal } from '../convex/_generated/api'
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../convex/lib/durations'
import { requestAgent } from '../convex/model/outbound/agentRequests'
import { addAgentWithKey, askMcp, pairMachine, refusalOf, serveCallback, talkingTeam } from '.'

const MESSAGES = { name: 'zozu.message.addressed' }

async function teamWithAgent() {
  const team = await talkingTeam()
  const { room, ana, ben, post } = team
  const agent = await addAgentWithKey(room, ben, 'Scout', ['zozu.read'])
  const callback = await serveCallback()
  // Sends one of the `events/` methods with the agent's own key.
  const ask = (method: string, params?: object) => askMcp(room, agent.secret, `events/${method}`, params)
  return {
    ...team,
    ...callback,
    agent,
    ask,
    // A fresh wish with `more` laid over it. Fields are replaced whole, so a test that changes
    // just the address has to spread the rest of `delivery` itself. Subscribing again renews the
    // subscription.
    subscribe: (more?: object) => ask('subscribe', { ...callback.wish(), ...more }),
    // Posts as Ana and returns a function that reads the delivery anew at each call, since its
    // status can change as the clock moves.
    async mention(words: string, choices?: object) {
      const messageId = await post(ana, `<@${agent.memberId}> ${words}`, choices)
      await room.advance(0)
      return async () => (await ana.query(api.messages.get, { messageId }))?.deliveries?.[0]
    },
    // What the agent would notice, in order of arrival: the text of a message, or the type of a
    // notice such as `gap`. The challenge sent on subscribing is left out.
    pushed: () =>
      callback.received
        .filter(({ type }) => type !== 'verification')
        .map(({ type, data }) => type ?? Object(data).preview),
    // Read as Ana, who didn't add the agent; the test of private channels depends on that.
    listed: () => ana.query(api.connectors.subscriptions, { agentId: agent.agentId }),
    // Scout joined last and so is expected at the end of the list.
    reach: async () => (await ana.query(api.teams.members, {})).at(-1)?.reach,
  }
}

it('a poll starts at the present, looks back on request, and moves past other channels', async () => {
  const { ana, general, ask, mention } = await teamWithAgent()
  const channelId = await ana.mutation(api.channels.create, { name: 'other' })
  // Goes to the other channel and comes first, so a poll narrowed to the general channel has to
  // get past it.
  await mention('one', { channelId })
  await mention('two')
  const poll = async (params: object) => (await ask('poll', { ...MESSAGES, ...params })).result
  const [{ cursor: first }, { cursor: second }] = (await poll({ maxAgeMs: MINUTE_MS })).events
  // A null cursor means now: no events, and the cursor of the newest one to go on from.
  expect(await poll({ cursor: null })).toMatchObject({ events: [], cursor: second })
  const narrow = { arguments: { channelId: general }, maxEvents: 1 }
  // `maxEvents` limits the events looked at, not those that match. The one looked at here is in
  // the other channel, so the page is empty, yet the cursor moves to `first` and `hasMore` says to
  // go on.
  expect(await poll({ ...narrow, cursor: 'ev1:0' })).toMatchObject({ events: [], cursor: first, hasMore: true })
  expect((await poll({ ...narrow, cursor: first })).events).toMatchObject([{ data: { preview: '@Scout two' } }])
  for (const [params, code] of [
    [{ cursor: 'addr:1' }, -32602],
    [{ arguments: { channelId: 'nonsense' } }, -32602],
    [{ name: 'zozu.task.changed' }, -32023],
  ] as const) {
    // -32602 is JSON-RPC's code for invalid params, used for a bad cursor or argument; the event
    // name is refused with a code of its own.
    expect((await ask('poll', { ...MESSAGES, ...params })).error.code).toBe(code)
  }
})

it('mentions are pushed in order with a good signature, and a renewal changes the secret', async () => {
  const { received, behaviour, subscribe, mention, pushed, listed, reach } = await teamWithAgent()
  // Posted before the subscription, and absent from what is pushed in the end: a new subscription
  // starts at the present.
  await mention('before')
  const { result } = await subscribe()
  expect(await reach()).toBe('mcp_events')
  const delivery = await mention('first')
  expect(await delivery()).toMatchObject({ via: 'mcp_events', status: 'sent' })
  expect(received.at(-1)).toMatchObject({ webhookId: received.at(-1)?.eventId, data: { preview: '@Scout first' } })

  // Changed before the renewal, which must keep the id and sign later pushes with the new secret.
  behaviour.secret = `whsec_${Buffer.alloc(24, 1).toString('base64')}`
  // The old cursor given here doesn't rewind a live subscription, or "first" would be pushed
  // twice.
  expect((await subscribe({ cursor: 'ev1:0' })).result.id).toBe(result.id)
  await mention('second')
  expect(pushed()).toEqual(['@Scout first', '@Scout second'])
  // The list must show neither the callback's address nor its secret.
  expect(JSON.stringify(await listed())).not.toMatch(/hidden|hook|whsec/)
})

it('changes of a run that it names are pushed, while its mentions wait for it to check in', async () => {
  const { room, ana, received, wish, subscribe, mention } = await teamWithAgent()
  const machine = await pairMachine(room, ana)
  const run = await machine.start(ana, {})
  const { runId } = run
  await subscribe({ ...wish('zozu.run.changed'), arguments: { runIds: [runId] } })
  await run.report('working')
  const delivery = await mention('look')
  // The first request received is the challenge, hence the slice.
  expect(received.slice(1)).toMatchObject([{ name: 'zozu.run.changed', data: { runId, state: 'working' } }])
  // A subscription to a run's changes doesn't carry mentions, so this one waits for the agent to
  // check in.
  expect(await delivery()).toMatchObject({ via: 'checks_in', status: 'waiting' })
})

describe('an address gets no event', () => {
  it("when it doesn't answer the challenge", async () => {
    const { behaviour, subscribe, mention, pushed, listed } = await teamWithAgent()
    // Has to be set before subscribing, because the challenge is sent during that call.
    behaviour.answersChallenge = false
    expect((await subscribe()).error.code).toBe(-32602)
    await mention('secret')
    expect([pushed(), await listed()]).toEqual([[], []])
  })

  it('when it is private', async () => {
    const { wish, subscribe, url, received } = await teamWithAgent()
    // A private address, a link-local one, and the private one again written as IPv6, which a
    // check of IPv4 forms alone would let through.
    for (const address of ['https://10.0.0.1/', 'https://169.254.169.254/', 'https://[::ffff:10.0.0.1]/']) {
      const { error } = await subscribe({ delivery: { ...wish().delivery, url: address } })
      expect(error.message).toContain('Not a public address')
    }
    // Plain HTTP is refused even for a public name.
    expect((await subscribe({ delivery: { ...wish().delivery, url: 'http://example.com/' } })).error.code).toBe(-32602)
    // This process is no room on this computer.
    const answer = await requestAgent(url.replace('127.0.0.1', 'localhost'), { headers: {} })
    // The callback server received nothing at all, not even a challenge, so the refusal came
    // before any request.
    expect([answer, received]).toMatchObject([{ isRefusedAddress: true }, []])
  })
})

it('a failure is tried again ever later and holds up what follows; a refusal does not', async () => {
  const { room, behaviour, subscribe, mention, pushed, listed } = await teamWithAgent()
  await subscribe()
  // Answers to the next three requests, in order: two failures worth another try, then a refusal
  // that is final.
  behaviour.statuses = [503, 500, 400]
  const [first, second] = [await mention('one'), await mention('two')]
  await room.advance(14_999)
  // "one" has been tried twice, getting 503 and 500, and "two" waits behind it.
  expect(pushed()).toEqual(['@Scout one', '@Scout one'])
  expect(await listed()).toMatchObject([{ consecutiveFailures: 2, lastError: 'HTTP 500' }])
  // At 15,000 ms the third try gets 400. That ends "one" for good, so "two" goes out at once.
  await room.advance(1)
  expect(pushed()).toEqual([...Array(3).fill('@Scout one'), '@Scout two'])
  expect([await first(), await second()]).toMatchObject([{ status: 'failed', reason: 'HTTP 400' }, { status: 'sent' }])
  // The push that succeeded sets the count of failures back to zero.
  expect(await listed()).toMatchObject([{ consecutiveFailures: 0 }])
})

it('404 suspends; a renewal goes on where it stood, and says first when events were dropped meanwhile', async () => {
  const { room, behaviour, subscribe, mention, pushed, listed, reach } = await teamWithAgent()
  await subscribe()
  behaviour.statuses = [404]
  // This push gets the 404; its delivery fails and isn't tried again after the renewal.
  const lost = await mention('one')
  expect([await listed(), await reach(), await lost()]).toMatchObject([
    [{ status: 'suspended' }],
    'checks_in',
    { status: 'failed' },
  ])
  await mention('two')
  // Makes the alert for "one", the first in the table, eight days old, so that the sweep removes
  // it and leaves "two".
  await room.run(async ({ db }) => {
    const oldest = await db.query('alerts').first()
    if (oldest) await db.patch(oldest._id, { at: room.now() - 8 * DAY_MS })
  })
  await room.internal.mutation(internal.messageJobs.sweepExpired, {})
  expect((await subscribe()).result).toMatchObject({ truncated: true, deliveryStatus: { active: true } })
  await room.advance(0)
  // "one" is the request that met the 404. After the renewal the `gap` notice comes before "two",
  // so the agent knows it missed something before it reads on.
  expect(pushed()).toEqual(['@Scout one', 'gap', '@Scout two'])
})

it('a sender that died with the room is replaced', async () => {
  const { room, subscribe, mention, pushed } = await teamWithAgent()
  const { id: subscriptionId } = (await subscribe()).result
  await room.advance(0)
  // Looks like a sender that claimed the subscription for 30 seconds and then vanished.
  await room.run(({ db }) => db.patch(subscriptionId, { sendingUntil: room.now() + 30_000 }))
  await mention('one')
  expect(pushed()).toEqual([])
  // Once the claim has run out the mention is pushed, with no further message to set it off.
  await room.advance(30_000)
  expect(pushed()).toEqual(['@Scout one'])
})

it('without a renewal it lapses, and is forgotten a day later', async () => {
  const { room, subscribe, mention, pushed, listed, reach } = await teamWithAgent()
  await subscribe()
  await room.advance(HOUR_MS)
  await mention('late')
  // Lapsed after an hour: nothing is pushed and mentions wait for a check-in, but the entry stays
  // in the list for another day.
  expect([pushed(), await reach(), (await listed()).length]).toEqual([[], 'checks_in', 1])
  await room.advance(DAY_MS)
  expect(await listed()).toEqual([])
})

type Team = Awaited<ReturnType<typeof teamWithAgent>>

it.each([
  ['its key is revoked', ({ ben, agent: { keyId } }: Team) => ben.mutation(api.agents.revokeKey, { keyId })],
  [
    'its key may no longer read',
    ({ ben, agent: { keyId } }: Team) => ben.mutation(api.agents.setKeyScopes, { keyId, scopes: [] }),
  ],
  ['its adder is removed', ({ ana, ben: { memberId } }: Team) => ana.mutation(api.members.remove, { memberId })],
  [
    'an admin revokes it, which others may not',
    async ({ ana, cy, agent: { agentId }, listed }: Team) => {
      // Cy is tried first and refused, so the subscription is still there for Ana to revoke.
      const target = { agentId, subscriptionId: (await listed())[0]?.subscriptionId ?? expect.fail() }
      expect(await refusalOf(cy.mutation(api.connectors.revokeSubscription, target))).toBe('forbidden')
      await ana.mutation(api.connectors.revokeSubscription, target)
    },
  ],
])('the subscriber is told that it has ended when %s', async (_when, end) => {
  const team = await teamWithAgent()
  await team.subscribe()
  await end(team)
  await team.room.advance(0)
  await team.mention('after')
  // Exactly one message after the challenge: the ending is told once, and the later mention isn't
  // pushed.
  expect(team.received.slice(1)).toMatchObject([{ type: 'terminated', error: { code: -32024 } }])
})

it("a private channel's name is shown only to those in it", async () => {
  const { ben, agent, subscribe, listed } = await teamWithAgent()
  // The agent is in the channel and Ana is not. She may list the subscription and see that its
  // channel is private, but gets no name.
  const channelId = await ben.mutation(api.channels.createPrivate, { name: 'plans', memberIds: [agent.memberId] })
  await subscribe({ arguments: { channelId } })
  expect(await ben.query(api.connectors.subscriptions, { agentId: agent.agentId })).toMatchObject([
    { channelName: 'plans' },
  ])
  const [seen] = await listed()
  expect([seen?.privateChannel, seen?.channelName]).toEqual([true, undefined])
})
