import { execFile } from 'node:child_process'
import { rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { api } from '@varlo/backend/api'
import { makeTeam } from '@varlo/backend/testing'
import { startTestBridge } from '@varlo/bridge/testing'
import { CLAUDE_ENV, startClaudeRun } from '@varlo/bridge/testing/claudeRun'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { readLocalRoom } from '@varlo/room-host/localRoom'
import { newComputer, startVarlo } from '@varlo/zozu-client/testing/commandLine'
import { expect, it, onTestFinished } from 'vitest'
import type { Person } from '../src/shared/signIn'
import {
  channelNamed,
  freshComputer,
  openApp,
  openChannel,
  openHost,
  openSettings,
  openTeam,
  REPOSITORY,
  stillRunning,
} from './support'
import { uploadFiles } from './support/posting'
import { samplePng } from './support/sampleFiles'
import { openBrowser, startWithoutDisplay } from './support/withoutDisplay'

const WITHIN_TEN_SECONDS = { timeout: 10_000 }

const ROOM_PROGRAM = join(REPOSITORY, 'packages/room-host/bin/varlo-room.js')

function varloRoom(dataFolder: string, ...args: string[]) {
  return promisify(execFile)(process.execPath, [ROOM_PROGRAM, ...args, '--data', dataFolder])
}

/** Another user's program, which takes each of these ports as soon as it is free. */
function squatOn(ports: number[]) {
  const heard: string[] = []
  const servers = ports.map((port) => {
    const server = createServer((socket) =>
      socket.on('error', () => {}).on('data', (bytes) => heard.push(String(bytes))),
    )
    const listen = () => void server.listen(port, '127.0.0.1')
    server.on('error', () => setTimeout(listen, 1).unref())
    listen()
    return server
  })
  const leave = () => {
    for (const server of servers)
      server
        .removeAllListeners('error')
        .on('error', () => {})
        .close()
  }
  onTestFinished(leave)
  return { heard }
}

it('one command puts a backup back under open windows, working agents and who listens, and all of them go on', async () => {
  const { host, ana, ben } = await openTeam(['Ana', 'Ben'])
  const { channelId } = await channelNamed(ana)
  const bridge = await startTestBridge(host, ana, { env: CLAUDE_ENV, limits: { slots: 4 } })
  const machine = async () => (await ana.query(api.machines.list, {})).find(({ name }) => name === 'Workbench')
  const { machineId } = (await machine()) ?? expect.unreachable()
  const agents = await Promise.all([1, 2, 3].map(() => startClaudeRun(ana, { machineId })))
  for (const agent of agents) await agent.type('work until heard')
  for (const agent of agents) await agent.waitFor('worked')
  const agentId = await ana.mutation(api.agents.add, { name: 'Scout', connection: 'cli' })
  const { secret } = await ana.mutation(api.agents.createKey, { agentId, name: 'Laptop', scopes: ['zozu.read'] })
  const env = { ...newComputer(host.dataFolder), VARLO_URL: host.siteUrl, VARLO_AGENT_KEY: secret }
  const listener = startVarlo(env, ['--json', 'listen', '--exec', 'true'])
  await listener.line('active')
  const scout = (await ana.query(api.teams.members, {})).at(-1)?.memberId
  const say = (words: string) => ben.mutation(api.messages.post, { channelId, body: `<@${scout}> ${words}` })
  await say('before')
  for (const { page } of [ana, ben]) await openChannel(page)

  const backup = join(temporaryFolder(), 'backup')
  await varloRoom(host.dataFolder, 'backup', backup)
  for (let count = 0; count < 5; count++) await say(`lost ${count}`)
  for (const { page } of [ana, ben]) await page.getByText('lost 4').last().waitFor()
  await listener.line('handled', 5)

  const { callPort = 0 } = readLocalRoom(host.dataFolder) ?? {}
  const squatter = squatOn([...[host.url, host.siteUrl].map((address) => Number(new URL(address).port)), callPort])
  const { stdout } = await varloRoom(host.dataFolder, 'restore', backup)
  const [, before = ''] = /before is in (\S+):/.exec(stdout) ?? []
  onTestFinished(() => rmSync(before, { recursive: true }))
  for (const { page } of [ana, ben]) {
    await page
      .getByText('lost 4')
      .last()
      .waitFor({ state: 'detached', ...WITHIN_TEN_SECONDS })
    await page.getByText('before').last().waitFor(WITHIN_TEN_SECONDS)
  }
  await expect.poll(async () => (await machine())?.online, WITHIN_TEN_SECONDS).toBe(true)

  const words = Array.from({ length: 10 }, (_, index) => `after ${index}`)
  for (const [index, word] of words.entries()) {
    await say(`${word} <@run:${agents[index % 3]?.runId}>`)
  }
  const heard = () => agents.flatMap((agent) => agent.all('heard').map(({ text }) => text)).join()
  for (const word of words) await expect.poll(heard).toContain(word)
  for (const index of words.keys()) await listener.line('handled', 6 + index)
  expect(stillRunning(agents.flatMap((agent) => agent.all('started').map(({ pid }) => pid)))).toHaveLength(3)
  expect(bridge.child.exitCode).toBeNull()
  expect(squatter.heard).toEqual([])
}, 240_000)

it.each([
  [
    'window',
    async (person: Person) => {
      const { page, computer } = await openApp({ person })
      return { page, roomData: computer.roomData }
    },
  ],
  [
    'browser',
    async (person: Person) => {
      const computer = freshComputer()
      const { address } = await startWithoutDisplay(computer)
      const page = await (await openBrowser()).newPage()
      await page.goto(address)
      await page.evaluate((given) => varloSignIn?.signIn(given), person)
      await page.evaluate(() => localStorage.setItem('varlo.onboarded', 'yes'))
      await page.reload()
      return { page, roomData: computer.roomData }
    },
  ],
])(
  'a %s that shows a new room goes on with the backup that is put in its place, pictures included',
  async (_where, open) => {
    const host = await openHost()
    const { ana } = await makeTeam(host, ['Ana'])
    const { channelId } = await channelNamed(ana)
    const attachments = await uploadFiles(ana, { 'ferry.png': samplePng(300, 200) })
    await ana.mutation(api.messages.post, { channelId, body: 'The ferry', attachments })
    const backup = join(temporaryFolder(), 'backup')
    await varloRoom(host.dataFolder, 'backup', backup)
    await host.stop()
    const { page, roomData } = await open({ name: ana.name, email: ana.email })
    await page.getByRole('button', { name: 'Pairs and teams' }).waitFor()
    await varloRoom(roomData, 'restore', backup)
    await openChannel(page)
    const width = () =>
      page.getByRole('img', { name: 'ferry.png' }).evaluate((image: HTMLImageElement) => image.naturalWidth)
    await expect.poll(width).toBeGreaterThan(0)
  },
)

it('links a computer again where one looks for it, after another room was put in place and after that one moved', async () => {
  const { host, ana } = await openTeam(['Ana'], { bridge: true })
  const { app } = ana
  await ana.page.getByText('This computer is linked.').waitFor()
  const other = await openHost()
  await makeTeam(other, ['Ana'])
  const backup = join(temporaryFolder(), 'backup')
  await varloRoom(other.dataFolder, 'backup', backup)
  await other.stop()
  // Only a new page connects to a room with other ports.
  const isReloaded = ana.page.waitForEvent('load', { timeout: 90_000 })
  const { stdout } = await varloRoom(host.dataFolder, 'restore', backup)
  onTestFinished(() => rmSync(/before is in (\S+):/.exec(stdout)?.[1] ?? '', { recursive: true }))

  async function linkAgain(said: string) {
    const settings = await openSettings(app.page, 'Machines')
    await settings.getByRole('button', { name: 'Link a machine' }).click()
    const dialog = app.page.getByRole('dialog', { name: 'Link a machine' })
    await dialog.getByText(said).waitFor()
    const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click()
    await press('Replace pairing…')
    await press('Keep pairing')
    await press('Replace pairing…')
    await press('Replace pairing')
    await press('Link this computer')
    await settings.getByText('Online, yours').waitFor()
  }
  await isReloaded
  await linkAgain("This computer's link is for another team or room, or has ended.")

  await app.quit()
  await varloRoom(host.dataFolder, 'stop')
  const moved = app.computer.run(process.execPath, [ROOM_PROGRAM, 'start', '--port', '0'])
  await moved.waitFor('the room', () => moved.output.includes('url'))
  await app.start()
  await linkAgain("Already linked as Ana's ")
}, 240_000)
