import { once } from 'node:events'
import { renameSync } from 'node:fs'
import { createServer } from 'node:net'
import { api } from '@varlo/backend/api'
import { startTestBridge } from '@varlo/bridge/testing'
import { expect, it, onTestFinished } from 'vitest'
import { agentInRoom } from '../testing/agentInRoom'
import { startVarlo, varlo, varloJson } from '../testing/commandLine'

it.each([
  ['is down', false, /another program uses it/],
  ['is down and its folder away', true, /The room's folder \S+ is away/],
])(
  'no program tells its sign-in to one that took the ports of a room that %s, and all go on once it is back',
  async (_how, isFolderAway, refusal) => {
    const { host, ana, mention, ...agent } = await agentInRoom()
    const env = { ...agent.env, VARLO_ROOM_DATA: host.dataFolder }
    const bridge = await startTestBridge(host, ana)
    const tail = startVarlo(env, ['tail', '--after', '0'])
    await mention('before')
    await expect.poll(tail.stdout).toContain('before')
    await host.kill()
    const away = `${host.dataFolder}-away`
    if (isFolderAway) renameSync(host.dataFolder, away)

    let heard = ''
    const impostors = [host.url, host.siteUrl].map((address) => {
      const server = createServer((socket) => {
        socket
          .on('error', () => {})
          .on('data', (bytes) => {
            heard += bytes
            socket.write('HTTP/1.1 200 OK\r\ncontent-length: 2\r\n\r\n{}')
          })
      })
      onTestFinished(() => void server.close())
      return server.listen(Number(new URL(address).port), '127.0.0.1')
    })
    await Promise.all(impostors.map((server) => once(server, 'listening')))
    const failed = await varlo(env, 'channels', 'list')
    expect(failed).toMatchObject({ code: 1, stderr: expect.stringMatching(refusal) })
    await expect.poll(() => heard.match(/\/local\/proof/g)?.length).toBeGreaterThan(2)
    const requests = heard.split('\r\n\r\n').filter(Boolean)
    expect(
      requests.filter(
        (text) =>
          !/^GET \/local\/(proof|status)\?challenge=[\w-]+ HTTP\/1.1(\r\n(host|connection): [\w.:-]+)+$/i.test(text),
      ),
    ).toEqual([])

    for (const server of impostors) server.close()
    if (isFolderAway) renameSync(away, host.dataFolder)
    await host.restart()
    expect(await varloJson(env, 'channels', 'list')).toHaveLength(1)
    await mention('after')
    await expect.poll(tail.stdout, { timeout: 30_000 }).toContain('after')
    await expect.poll(async () => (await ana.query(api.machines.list, {}))[0]?.online).toBe(true)
    expect(bridge.child.exitCode).toBeNull()
  },
)
