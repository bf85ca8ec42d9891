import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { api } from '@varlo/backend/api'
import { pairMachine, signUp } from '@varlo/backend/testing'
import { it } from 'vitest'
import { WebSocket } from 'ws'
import { devToolsAddress, openSettings, openTeam, type TestApp } from '../apps/desktop/e2e/support'
import { percentile, report } from './figures'
import { firstScripts } from './firstScripts'
import { whenPainted } from './painting'

const PAGES = fileURLToPath(new URL('../apps/desktop/dist/renderer', import.meta.url))
const JOINERS = 15
const IDLE_MS = 180_000
// What a window does just after its start isn't what it does at rest.
const SETTLING_MS = 20_000

it("the window's first script", () => {
  const { needed, firstView } = firstScripts(PAGES)
  report({
    name: 'first script of the window, compressed',
    value: needed,
    unit: 'KB',
    atMost: 250,
    baseline: { name: "the first view's, read beside it", value: firstView },
  })
})

it('a new member, in the window of whoever invited them', async () => {
  const { host, ana } = await openTeam(['Ana'])
  await openSettings(ana.page, 'Members')
  const samples = { listed: [] as number[], answered: [] as number[] }
  for (let count = 0; count < JOINERS; count++) {
    const joiner = await signUp(host, `Joiner${count}`)
    const { token } = await ana.mutation(api.invites.create, { email: joiner.email, role: 'member', sendEmail: false })
    const painted = await whenPainted(ana.page, '.members-table', joiner.name)
    const acceptedAt = Date.now()
    await joiner.mutation(api.invites.accept, { token })
    samples.answered.push(Date.now() - acceptedAt)
    samples.listed.push((await painted()) - acceptedAt)
  }
  report({
    name: 'accepting an invite until another window lists the member, slowest',
    value: percentile(samples.listed, 100),
    unit: 'ms',
    atMost: 1000,
    baseline: { name: "the room's answer", value: percentile(samples.answered, 100) },
  })
})

it('at rest', async () => {
  const { host, ana } = await openTeam(['Ana'])
  const machine = await pairMachine(host, ana)
  const beating = setInterval(() => void machine.heartbeat(), 30_000)
  await sleep(SETTLING_MS)
  const without = await idleMinutes(ana.app)
  const run = await machine.start(ana)
  await run.report('working')
  await ana.page.locator('.roster').getByText('Working').waitFor()
  const value = (await idleMinutes(ana.app)) / without
  clearInterval(beating)
  const baseline = { name: 'without', value: (100 * without) / IDLE_MS, unit: '% of a core' }
  report({ name: 'Three idle minutes with a run at work', value, unit: 'times those without', atMost: 1.5, baseline })
})

/** Milliseconds that the window's processes worked meanwhile. */
async function idleMinutes(app: TestApp): Promise<number> {
  let workedMs = 0
  await app.withoutDriver(async () => {
    const before = await workOfBrowser(app)
    await sleep(IDLE_MS)
    workedMs = (await workOfBrowser(app)) - before
  })
  return workedMs
}

/** Asked on a socket of its own: a test's driver would look at every page first. */
async function workOfBrowser({ computer }: TestApp): Promise<number> {
  const socket = new WebSocket(devToolsAddress(computer))
  await once(socket, 'open')
  socket.send(JSON.stringify({ id: 1, method: 'SystemInfo.getProcessInfo' }))
  const [answer] = await once(socket, 'message')
  socket.close()
  const { result }: { result: { processInfo: { cpuTime: number }[] } } = JSON.parse(String(answer))
  return result.processInfo.reduce((sum, { cpuTime }) => sum + 1000 * cpuTime, 0)
}
