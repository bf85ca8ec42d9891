import { once } from 'node:events'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { ConvexHttpClient } from 'convex/browser'
import { createRemoteJWKSet, jwtVerify } from 'jose'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { SignIn } from '../src/signIn'
import { startTestHost, type TestHost } from '../src/testing'
import { api } from './fixture/server'
import { ADA, connectClient, FIXTURE, openFixtureRoom, PATIENTLY } from './fixtureRoom'

const deep = JSON.parse('['.repeat(100) + ']'.repeat(100))

let host: TestHost

beforeAll(async () => {
  host = await startTestHost({ functions: FIXTURE })
})
afterAll(() => host.stop())

async function rawSocket(...messages: object[]) {
  const socket = new WebSocket(`${host.url.replace('http', 'ws')}/api/1.48.0/sync`)
  const received: Record<string, unknown>[] = []
  socket.on('message', (data) => received.push(JSON.parse(data.toString())))
  await once(socket, 'open')
  for (const message of messages) socket.send(JSON.stringify(message))
  return { socket, received }
}

describe('the WebSocket client', () => {
  it("sees another's change, and its own by the time its mutation resolves", async () => {
    const [writer, reader] = [connectClient(host), connectClient(host)]
    const args = { topic: 'live', count: 5 }
    const own = writer.onUpdate(api.notes.latest, args, () => {})
    const seen: string[][] = []
    reader.onUpdate(api.notes.latest, args, (texts) => seen.push(texts))
    await expect.poll(() => seen, PATIENTLY).toEqual([[]])

    await writer.mutation(api.notes.add, { topic: 'unwatched', text: 'a' })
    await writer.mutation(api.notes.add, { topic: 'live', text: 'b' })
    expect(own.getCurrentValue()).toEqual(['b'])
    await expect.poll(() => seen, PATIENTLY).toEqual([[], ['b']])
  })

  it('gets the data of a room error from queries, mutations and actions', async () => {
    const client = connectClient(host)
    const codes = await Promise.all(
      [
        client.query(api.faults.failing, {}),
        client.mutation(api.faults.provoke, { fault: 'refusal' }),
        client.action(api.work.tickByAction, { label: 'bad' }),
      ].map((call) => call.catch((error) => error.data.code)),
    )
    expect(codes).toEqual(['not_found', 'forbidden', 'conflict'])
  })

  it('signs in and out, and its queries follow', async () => {
    const client = connectClient(host)
    const whoAmI = client.onUpdate(api.notes.whoAmI, {}, () => {})
    client.setAuth(() => host.signIn('Ada', 'ADA@example.com'))
    const expected = { name: 'Ada', email: 'ada@example.com', emailVerified: true }
    await expect.poll(whoAmI.getCurrentValue, PATIENTLY).toMatchObject(expected)
    expect(whoAmI.getCurrentValue()).toEqual(await host.as(ADA).query(api.notes.whoAmI))
    client.client.clearAuth()
    await expect.poll(whoAmI.getCurrentValue, PATIENTLY).toBeNull()
  })

  it("is told when its token is another room's, and goes on as nobody", async () => {
    const otherRoom = await openFixtureRoom()
    const client = connectClient(host)
    const isSignedIn = await new Promise((resolve) => client.setAuth(() => otherRoom.signIn(ADA), resolve))
    expect(isSignedIn).toBe(false)
    expect(await client.query(api.notes.whoAmI, {})).toBeNull()
  })

  it('is told when its token expires on an open connection', async () => {
    const almostThirtyDaysAgo = { now: () => Date.now() - 30 * 24 * 60 * 60_000 + 4000 }
    const issuer = new SignIn(readFileSync(join(host.dataFolder, 'signing.key'), 'utf8'), almostThirtyDaysAgo)
    const authenticate = {
      type: 'Authenticate',
      tokenType: 'User',
      baseVersion: 0,
      value: await issuer.issueToken(ADA),
    }
    const { socket, received } = await rawSocket({ type: 'Connect', sessionId: 'expiring' }, authenticate)
    const events = setInterval(() => socket.send('{"type":"Event"}', () => {}), 100)
    await once(socket, 'close').finally(() => clearInterval(events))
    expect(received).toMatchObject([
      { type: 'Transition', endVersion: { identity: 1 } },
      { type: 'AuthError', baseVersion: 0, authUpdateAttempted: false },
    ])
  })

  it('gets the first answer again for a mutation that it sends twice, which is not stored in the clear', async () => {
    const connect = { type: 'Connect', sessionId: 'a session' }
    const mutation = { type: 'Mutation', requestId: 0, udfPath: 'work:uploadAddress', args: [{}] }
    const results: string[] = []
    for (const session of [connect, connect, { ...connect, sessionId: 'another' }]) {
      const { socket, received } = await rawSocket(session, mutation)
      await expect.poll(() => received.map(({ type }) => type), PATIENTLY).toEqual(['MutationResponse', 'Transition'])
      results.push(String(received[0]?.result))
      socket.close()
    }
    expect(results.map((result) => results.indexOf(result))).toEqual([0, 0, 2])
    expect(readFileSync(join(host.dataFolder, 'room.sqlite-wal'), 'latin1')).not.toContain(results[0])
  })

  it('is refused a mutation so far back that its answer was forgotten, which does not happen again', async () => {
    const connect = { type: 'Connect', sessionId: 'a long session' }
    const add = (requestId: number) => ({
      type: 'Mutation',
      requestId,
      udfPath: 'notes:add',
      args: [{ topic: 'long', text: String(requestId) }],
    })
    const outcomes: unknown[] = []
    for (let connections = 0; connections < 2; connections++) {
      const { socket, received } = await rawSocket(connect, ...[5, 300, 10_240].map(add))
      const responses = () => received.filter(({ type }) => type === 'MutationResponse')
      await expect.poll(responses, PATIENTLY).toHaveLength(3)
      outcomes.push(responses().map(({ success }) => success))
      socket.close()
    }
    expect(outcomes).toEqual([
      [true, true, true],
      [false, true, true],
    ])
    expect(await host.anonymous.query(api.notes.latest, { topic: 'long', count: 9 })).toEqual(['10240', '300', '5'])
  })

  it('keeps nobody waiting for its many costly queries, and gets them all in the end', async () => {
    const [greedy, other] = [connectClient(host), connectClient(host)]
    const watches = Array.from({ length: 100 }, (_, number) =>
      greedy.onUpdate(api.faults.costly, { ms: 20, number }, () => {}),
    )
    const answered = () => watches.filter((watch) => watch.getCurrentValue() !== undefined).length
    await expect.poll(() => greedy.connectionState().isWebSocketConnected, PATIENTLY).toBe(true)
    for (let count = 0; count < 5; count++) await other.mutation(api.notes.add, { topic: 'busy', text: '' })
    expect(answered()).toBe(0)
    await expect.poll(answered, PATIENTLY).toBe(100)
  })

  it.each([
    ['no message of the protocol', { type: 'Mutation', requestId: 'one' }],
    ['arguments nested without end', { type: 'Action', requestId: 1, udfPath: 'a:b', args: [{ deep }] }],
    ['a version out of step', { type: 'ModifyQuerySet', baseVersion: 4, newVersion: 5, modifications: [] }],
  ])('is sent away for %s', async (_what, message) => {
    const { socket, received } = await rawSocket({ type: 'Connect', sessionId: 'rude' }, message)
    await once(socket, 'close')
    expect(received).toMatchObject([{ type: 'FatalError' }])
  })

  it('is sent away when its queries answer more than the room can hold', async () => {
    const add = (queryId: number) => {
      const args = [{ length: 15_000_000, number: queryId }]
      return { type: 'Add', queryId, udfPath: 'faults:large', args }
    }
    const modifications = Array.from({ length: 12 }, (_, queryId) => add(queryId))
    const change = { type: 'ModifyQuerySet', baseVersion: 0, newVersion: 1, modifications }
    const { socket, received } = await rawSocket({ type: 'Connect', sessionId: 'greedy' }, change)
    await once(socket, 'close')
    expect(received).toMatchObject([{ type: 'FatalError' }])
  })

  it('is cut off in the middle of a large message, unless it has signed in', async () => {
    const large = { type: 'Action', requestId: 1, udfPath: 'a:b', args: [{ text: 'x'.repeat(5_000_000) }] }
    const connect = { type: 'Connect', sessionId: 'large' }
    const value = await host.signIn(ADA.name, ADA.email)
    const stranger = await rawSocket(connect, large)
    await once(stranger.socket, 'close')
    const person = await rawSocket(connect, { type: 'Authenticate', tokenType: 'User', baseVersion: 0, value }, large)
    await expect.poll(() => person.received.map(({ type }) => type), PATIENTLY).toContain('ActionResponse')
    person.socket.close()
  })
})

describe('over HTTP', () => {
  const post = (address: string, authorization: string, body: object) =>
    host.fetch(address, { method: 'POST', headers: { authorization }, body: JSON.stringify(body) })

  it('functions answer, refuse, and turn a bad token away', async () => {
    expect(await host.as(ADA).action(api.work.tickByAction, { label: 'a' })).toBe('Ada')
    await expect(host.anonymous.query(api.faults.failing)).rejects.toMatchObject({ data: { code: 'not_found' } })
    const forged = new ConvexHttpClient(host.url, { auth: `${await host.signIn(ADA.name, ADA.email)}x` })
    await expect(forged.query(api.notes.whoAmI)).rejects.toThrow('unauthenticated')
  })

  it('a large file goes up and comes down, for any origin', async () => {
    const body = 'ab'.repeat(15_000_000)
    const uploaded = await fetch(await host.anonymous.mutation(api.work.uploadAddress), { method: 'POST', body })
    const response = await fetch(String(await host.anonymous.action(api.work.shout, await uploaded.json())))
    expect([uploaded, response].map(({ headers }) => headers.get('access-control-allow-origin'))).toEqual(['*', '*'])
    expect((await response.text()) === body.toUpperCase()).toBe(true)
  })

  it('only the owner key signs people in, with tokens that the published key confirms', async () => {
    const owner = `Bearer ${readFileSync(host.ownerKeyFile, 'utf8')}`
    const { token } = await (await post('/local/sign-in', owner, ADA)).json()
    const keys = createRemoteJWKSet(new URL('/.well-known/jwks.json', host.siteUrl))
    expect((await jwtVerify(token, keys, { audience: 'convex' })).payload.email).toBe(ADA.email)

    const refused = await Promise.all([
      post('/local/sign-in', `Bearer ${token}`, ADA),
      post('/local/command-line-sign-in', '', ADA),
      post('/local/sign-in', owner, { name: 'Ada', email: 'no address' }),
    ])
    expect(refused.map(({ status }) => status)).toEqual([401, 401, 400])
    const files = readdirSync(host.dataFolder).filter((name) => /\.(key|sqlite)$/.test(name))
    expect(files.map((name) => statSync(join(host.dataFolder, name)).mode & 0o777)).toEqual(Array(4).fill(0o600))
  })

  it("only the owner key changes settings, and none of the room's own", async () => {
    const setting = connectClient(host).onUpdate(api.notes.setting, { name: 'GREETING' }, () => {})
    await expect.poll(setting.getCurrentValue, PATIENTLY).toBeNull()
    const changes = [{ name: 'GREETING', value: 'forged' }]
    expect((await post(`${host.url}/api/update_environment_variables`, 'Convex key', { changes })).status).toBe(401)
    await expect(host.setEnv({ ROOM_SEAL_KEY: 'weak' })).rejects.toThrow('sets ROOM_SEAL_KEY itself')
    await host.setEnv({ GREETING: 'hello' })
    await expect.poll(setting.getCurrentValue, PATIENTLY).toBe('hello')
    expect(await host.anonymous.query(api.notes.setting, { name: 'PATH' })).toBeNull()
  })
})
