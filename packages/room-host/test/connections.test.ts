import { once } from 'node:events'
import { copyFileSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { connect, createServer as createNetServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, it, onTestFinished, vi } from 'vitest'
import { WebSocketServer } from 'ws'
import { launchRoom } from '../src/local/launch'
import { RoomSocket } from '../src/local/RoomSocket'
import { reconnectSoon } from '../src/local/reconnecting'
import { roomFetch } from '../src/local/roomFetch'
import { readLocalRoom, signInLocally, stopLocalRoom } from '../src/localRoom'
import type { TestHost } from '../src/testing'
import { api } from './fixture/server'
import { ADA, connectClient, PATIENTLY, startFixtureHost, textsOf } from './fixtureRoom'

/** Takes a port, as another user of this computer can while the room is down, and answers whatever is asked. */
async function impostorAt(address: string) {
  const heard: string[] = []
  const server = createServer((request, response) => {
    heard.push(JSON.stringify([request.url, request.headers]))
    response.writeHead(200, { 'room-proof': 'forged' }).end('{"token":"forged"}')
  })
  server.on('upgrade', (request, socket) => {
    heard.push(`upgrade ${request.url}`)
    socket.destroy()
  })
  await once(server.listen(Number(new URL(address).port), '127.0.0.1'), 'listening')
  const leave = () => server.close().closeAllConnections()
  onTestFinished(leave)
  return { heard, leave }
}

it('has a client go on soon after the room was away for long', async () => {
  const host = await startFixtureHost()
  const client = connectClient(host)
  onTestFinished(reconnectSoon(client.client, host.url))
  await client.query(api.notes.latest, { topic: 't', count: 1 })
  await host.kill()
  // By now the client's own pauses last 8 to 24 seconds.
  await sleep(16_000)
  await host.restart()
  const backAt = Date.now()
  await client.query(api.notes.latest, { topic: 't', count: 1 })
  expect(Date.now() - backAt).toBeLessThan(3000)
})

it('tells a program that took the port of the room nothing, and goes on once the room is back', async () => {
  const host = await startFixtureHost()
  vi.stubEnv('VARLO_ROOM_DATA', host.dataFolder)
  const client = connectClient(host, { webSocketConstructor: RoomSocket })
  await client.mutation(api.notes.add, { topic: 't', text: 'before' })
  const headers = { authorization: 'Bearer secret' }
  const asks = () =>
    [host.url, host.siteUrl, host.siteUrl.replace('127.0.0.1', 'localhost')].map((address) =>
      roomFetch(`${address}/secret`, { method: 'POST', headers, body: 'secret' }).then(
        ({ status }) => status,
        (error) => error.code,
      ),
    )
  expect(await Promise.all(asks())).toEqual([404, 404, 404])

  await host.kill()
  const impostors = await Promise.all([host.url, host.siteUrl].map(impostorAt))
  const late = client.mutation(api.notes.add, { topic: 't', text: 'secret' })
  // A connection of before may not have noticed yet that the room is gone.
  await expect.poll(() => Promise.all(asks()), PATIENTLY).toEqual(['not_proven', 'not_proven', 'not_proven'])
  await expect(signInLocally({ ...host }, ADA)).rejects.toThrow("didn't answer")
  await expect.poll(() => impostors[0]?.heard.length, PATIENTLY).toBeGreaterThan(2)
  for (const { heard } of impostors) {
    expect(
      heard.filter((request) => !/^\["\/local\/proof\?challenge=[\w-]+",\{"host":"127.0.0.1"\}\]$/.test(request)),
    ).toEqual([])
  }
  for (const { leave } of impostors) leave()
  await host.restart()
  await late
  expect(await textsOf(host)).toEqual(['secret', 'before'])
})

/** Takes the port of a stopped room, and keeps the question of someone who doesn't know yet. */
async function relayWithQuestion(host: TestHost) {
  vi.stubEnv('VARLO_ROOM_DATA', host.dataFolder)
  await stopLocalRoom(host.dataFolder)
  const relay = createNetServer((socket) => void socket.on('error', () => {}))
  const lead = (socket: Socket, address: string) =>
    socket.pipe(connect(Number(new URL(address).port), '127.0.0.1')).pipe(socket)
  onTestFinished(() => void relay.close())
  await once(relay.listen(Number(new URL(host.siteUrl).port), '127.0.0.1'), 'listening')
  const early = roomFetch(host.siteUrl).catch((error) => error)
  const [held] = await once(relay, 'connection')
  return { relay, lead, early, held }
}

it('takes no answer of the room from a program that had its port before', async () => {
  const host = await startFixtureHost()
  const { relay, lead, early, held } = await relayWithQuestion(host)
  relay.close()
  await host.restart()
  lead(held, host.siteUrl)
  expect(await early).toMatchObject({ code: 'not_proven' })
  expect((await roomFetch(host.siteUrl)).status).toBe(404)
})

it('goes to no port that the room has left, where even a relay to the room proves nothing', async () => {
  const host = await startFixtureHost()
  const { relay, lead, early, held } = await relayWithQuestion(host)

  const functions = join(host.dataFolder, 'test-functions.json')
  const moved = await launchRoom(host.dataFolder, { args: ['--functions', functions, '--port', '0'], isTied: true })
  onTestFinished(() => void moved.kill())
  const { siteUrl = '' } = readLocalRoom(host.dataFolder) ?? {}
  relay.on('connection', (socket) => lead(socket, siteUrl))
  lead(held, siteUrl)
  expect(await early).toMatchObject({ code: 'not_proven' })
  expect((await roomFetch(siteUrl)).status).toBe(404)
  const refusal = await roomFetch(host.siteUrl).catch((error) => error)
  expect(refusal).toMatchObject({ code: 'not_proven' })
  // Another room may have that port for good.
  const [, note = ''] = /delete (\S+)\.$/.exec(refusal.message) ?? []
  rmSync(note)
  expect((await roomFetch(host.siteUrl)).status).toBe(404)
})

it("reaches the room as any other where its key can't be read", async () => {
  const host = await startFixtureHost()
  const inContainer = mkdtempSync(join(tmpdir(), 'varlo-room-'))
  vi.stubEnv('VARLO_ROOM_DATA', inContainer)
  copyFileSync(join(host.dataFolder, 'room.json'), join(inContainer, 'room.json'))
  expect((await roomFetch(`${host.siteUrl}/api/v1/functions`)).status).toBe(404)
})

it.each<[string, (host: TestHost) => string]>([
  ['folder', (host) => host.dataFolder],
  ['key', (host) => host.ownerKeyFile],
])('tells a stranger nothing at the ports where it knew the room, while its %s is away', async (_what, pathOf) => {
  const host = await startFixtureHost()
  vi.stubEnv('VARLO_ROOM_DATA', host.dataFolder)
  const ask = () => roomFetch(host.siteUrl, { headers: { authorization: 'Bearer secret' } })
  expect((await ask()).status).toBe(404)
  await host.kill()
  renameSync(pathOf(host), `${host.dataFolder}-away`)
  onTestFinished(() => rmSync(`${host.dataFolder}-away`, { recursive: true, force: true }))
  const { heard, leave } = await impostorAt(host.siteUrl)
  // A connection of before may not have noticed yet that the room is gone.
  await expect.poll(() => ask().catch(({ code }) => code), PATIENTLY).toBe('not_proven')
  expect(JSON.stringify(heard)).not.toContain('secret')
  leave()
  renameSync(`${host.dataFolder}-away`, pathOf(host))
  await host.restart()
  expect((await ask()).status).toBe(404)
})

it('finds the room at its address also from where nobody said that its folder has moved', async () => {
  const host = await startFixtureHost()
  vi.stubEnv('VARLO_ROOM_DATA', host.dataFolder)
  expect((await roomFetch(host.siteUrl)).status).toBe(404)
  await stopLocalRoom(host.dataFolder)
  const place = `${host.dataFolder}-moved`
  renameSync(host.dataFolder, place)
  onTestFinished(() => rmSync(place, { recursive: true }))
  const args = ['--functions', join(place, 'test-functions.json')]
  await launchRoom(place, { args, isTied: true })
  onTestFinished(async () => void (await stopLocalRoom(place)))
  expect((await roomFetch(host.siteUrl)).status).toBe(404)
})

it('closes within seconds where the other side has fallen silent', async () => {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  onTestFinished(() => void server.close())
  server.on('connection', (silent) => silent.pause())
  await once(server, 'listening')
  const socket = new RoomSocket(`ws://127.0.0.1:${Object(server.address()).port}`)
  await new Promise((opened) => socket.addEventListener('open', opened))
  const closed = new Promise((resolve) => socket.addEventListener('close', resolve))
  const closedAt = Date.now()
  socket.close()
  await closed
  expect(Date.now() - closedAt).toBeLessThan(10_000)
})
