// What only a build with a feed, an address for error reports and a key for usage data does.
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { makeTeam } from '@varlo/backend/testing'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { type Collector, startCollector } from '../../../stand-ins/reports/testing'
import { appImageName, type Feed, startFeed } from '../../../stand-ins/updates/testing'
import { APP_VERSION } from '../src/main/buildSettings'
import {
  accessibilityFaults,
  button,
  freshComputer,
  inShell,
  onScreen,
  openChannel,
  openHost,
  openSettings,
  openUnfiledTerminal,
  shows,
  TestApp,
} from './support'
import { buildWith } from './support/buildWith'
import { joinVoice, SYNTHETIC_MEDIA } from './support/calls'

const MARK = 'zebrafish'
const FAILURE = `Can't read /home/${MARK}/plan.md with vrt_${MARK}12345\n    at ${MARK} (/${MARK}/notes.js:1:2)`
const PATIENTLY = { timeout: 45_000 }

let feed: Feed
let collector: Collector
let build: string

beforeAll(async () => {
  ;[feed, collector] = await Promise.all([startFeed(), startCollector()])
  const updates = { VARLO_BUILD_SITE_ORIGIN: feed.site, VARLO_BUILD_UPDATE_KEYS: feed.trustedKeys }
  const main = join(import.meta.dirname, 'support', 'updatingMain.ts')
  build = await buildWith('released', { ...collector.buildSettings, ...updates }, main)
}, 240_000)

beforeEach(() => collector.forget())

afterAll(() => {
  feed.stop()
  collector.stop()
})

/** A member whose name carries the mark, in a window on a linked computer with one terminal. */
async function memberAtWork(env: NodeJS.ProcessEnv) {
  const host = await openHost()
  const { zebrafish: member } = await makeTeam(host, ['Zebrafish'])
  const switches = { VARLO_SHELL: 'chromium', DO_NOT_TRACK: '', VARLO_NO_TELEMETRY: '', SHELL: '/bin/sh' }
  const app = new TestApp(freshComputer({ host, bridge: true, env: { ...switches, ...env } }), build)
  await app.start()
  await app.signIn({ name: member.name, email: member.email })
  await inShell(app.page)
  const online = async () => (await member.query(api.machines.list, {})).filter((machine) => machine.online)
  await expect.poll(online, PATIENTLY).toHaveLength(1)
  const [{ machineId } = expect.fail()] = await online()
  const run = { title: `Feed the ${MARK}`, command: `echo ${MARK} swims; sleep 600` }
  await member.mutation(api.runs.start, { machineId, harness: 'shell', ...run })
  await expect.poll(() => app.page.evaluate(() => varlo?.restartTerminals?.())).toBe(1)
  return { app, member, machineId }
}

/** For `env`: the app's Node programs throw when they get SIGUSR2. */
function crashingOnSignal() {
  const script = join(temporaryFolder(), 'crash.cjs')
  writeFileSync(script, `process.on('SIGUSR2', () => { throw new Error(${JSON.stringify(FAILURE)}) })`)
  return { NODE_OPTIONS: `--require ${script}` }
}

async function crashEachProcess(app: TestApp): Promise<void> {
  await app.page.evaluate((message) => {
    console.error(message)
    void Promise.reject({ message })
    fetch(`data:,${message}`).catch(() => {})
    void fetch(`/?${encodeURIComponent(message)}`).finally(() => Promise.reject(new Error(message)))
    setTimeout(() => JSON.parse(`{"a": ${message}`))
  }, FAILURE)
  await expect.poll(() => app.log().match(/\[renderer:uncaught]/g)).toHaveLength(3)
  const bridgeId = [...app.log().matchAll(/\[bridge] started pid=(\d+)/g)].at(-1)?.[1]
  const ends = () => app.log().split('[bridge] exited code=1').length
  const endsBefore = ends()
  process.kill(Number(bridgeId), 'SIGUSR2')
  await expect.poll(ends).toBe(endsBefore + 1)
  const session = await app.page.context().newCDPSession(app.page)
  session.send('Page.crash').catch(() => {})
  await expect.poll(() => app.log()).toContain("window's process gone")
  app.main.child.kill('SIGUSR2')
  expect(await app.main.exited).toBe(1)
}

const names = () => collector.events.map(({ event }) => event)

it('reports its use and every crash, and nothing that the person wrote or saw', async () => {
  const { app, member, machineId } = await memberAtWork(crashingOnSignal())
  const { page } = app
  await expect.poll(names, PATIENTLY).toContain('team_opened')
  const box = await openChannel(page)
  await box.fill(`The ${MARK} is at https://example.com/${MARK} and in \`/home/${MARK}\``)
  await box.press('Enter')
  await page.getByRole('link', { name: MARK }).waitFor()
  await openUnfiledTerminal(page, MARK)
  await onScreen(page, `${MARK} swims`)
  await openSettings(page, 'Members')
  await expect.poll(() => collector.arrived.join(), PATIENTLY).toContain('members-table')

  await crashEachProcess(app)
  expect(collector.arrived.flatMap((text) => text.match(/.{0,200}zebrafish.{0,80}/gi) ?? [])).toEqual([])
  const told = collector.reports.map(({ tags, message, exception }) => {
    return `${tags.process}: ${message ?? exception?.values[0]?.type}`
  })
  expect(told).toEqual(
    expect.arrayContaining([
      ...['window: Error', 'window: SyntaxError', 'bridge: Error', 'main: Error'],
      expect.stringMatching(/^main: 'renderer' process exited with/),
    ]),
  )
  const from = (process: string) => collector.reports.findLast(({ tags }) => tags.process === process)
  const step = (start: string) => expect.arrayContaining([expect.objectContaining({ message: start })])
  const ofApp = { release: `varlo-room-desktop@${APP_VERSION}`, environment: 'production' }
  expect(from('main')).toMatchObject({ ...ofApp, breadcrumbs: step('[app] ready') })
  expect(from('window')).toMatchObject({ ...ofApp, breadcrumbs: step('[app] window started mode=production') })
  expect([from('window')?.user, from('bridge')?.tags.machineId]).toEqual([{ id: member.memberId }, machineId])

  const expected = ['app_launched', 'signed_in', '$identify', 'team_opened', 'machine_linked', 'terminal_opened']
  expect(names()).toEqual(expect.arrayContaining(expected))
  expect(collector.events.find(({ event }) => event === 'terminal_opened')?.properties).toMatchObject({
    distinct_id: member.memberId,
    team_id: expect.any(String),
    $geoip_disable: true,
  })
})

it('sends no usage once sharing is off, also after a restart, and no error with DO_NOT_TRACK', async () => {
  const { app } = await memberAtWork({ ...crashingOnSignal(), DO_NOT_TRACK: '1', VARLO_TELEMETRY_TEST: '1' })
  async function flipSharing() {
    await (await openSettings(app.page, 'Privacy')).getByRole('switch').press('Space')
    await app.page.keyboard.press('Escape')
  }
  const consent = () => JSON.parse(readFileSync(join(app.computer.dataFolder, 'analytics.json'), 'utf8'))
  await expect.poll(names, PATIENTLY).toEqual(expect.arrayContaining(['team_opened', 'machine_linked']))
  await flipSharing()
  await expect.poll(consent).toMatchObject({ enabled: false })
  // Not even a library that ignored the choice would get through.
  const { VARLO_BUILD_POSTHOG_HOST } = collector.buildSettings
  await expect(app.page.evaluate((host) => fetch(`${host}/e/`), VARLO_BUILD_POSTHOG_HOST)).rejects.toThrow()
  expect(collector.reports).toEqual([])

  collector.forget()
  await openUnfiledTerminal(app.page, MARK)
  await app.quit()
  await app.start()
  await inShell(app.page)
  await openChannel(app.page)
  expect(collector.arrived).toEqual([])

  await flipSharing()
  await expect.poll(names, PATIENTLY).toContain('$opt_in')
  await button(app.page, /^Inbox/).click()
  await expect.poll(names).toContain('inbox_opened')

  // Whoever signs in next is somebody else to the service.
  const { deviceId } = consent()
  await button(app.page, 'Account').click()
  await app.page.getByRole('menuitem', { name: 'Sign out' }).click()
  await expect.poll(names).toContain('signed_out')
  await expect.poll(() => consent().deviceId).not.toBe(deviceId)
  await app.signIn({ name: 'Ben', email: 'ben@example.com' })
  const bensSignIn = () => collector.events.find(({ event }) => event === 'signed_in')?.properties
  await expect.poll(bensSignIn, PATIENTLY).toMatchObject({ distinct_id: consent().deviceId })
  expect(bensSignIn()).not.toHaveProperty('team_id')

  await crashEachProcess(app)
  expect(collector.reports).toEqual([])
})

it.runIf(process.platform === 'linux')('says why it refused an update, and what a restart would end', async () => {
  const home = temporaryFolder()
  const [oldImage, newImage] = [join(home, appImageName(APP_VERSION)), join(home, appImageName('9.0.0'))]
  writeFileSync(oldImage, '')
  feed.publish({ version: '9.0.0', signers: ['forger'] })
  const folders = { XDG_CONFIG_HOME: home, XDG_DATA_HOME: home }
  const { app } = await memberAtWork({ ...SYNTHETIC_MEDIA, ...folders, APPIMAGE: oldImage })
  const { page } = app

  const settings = await openSettings(page, 'Updates')
  await shows(settings, 'Update blocked: not signed by Dalvi Orrent. Checked ')
  feed.publish({ version: '9.0.0-test.1' })
  await button(settings, 'Check for updates').click()
  await shows(settings, 'Update skipped: wrong release channel.')
  feed.publish({ version: '9.0.0' })
  await button(settings, 'Check for updates').click()
  await shows(settings, '9.0.0 is ready.')
  await settings.getByRole('switch', { name: 'Open at login' }).press('Space')
  await settings.getByRole('switch', { checked: true }).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await app.screenshot('.cache/shots/updates.png', { theme: 'dark' })
  await page.keyboard.press('Escape')

  await joinVoice(page)
  expect(await page.evaluate(() => varlo?.updateState?.())).toMatchObject({ inCall: true })
  await app.screenshot('.cache/shots/update-ready.png', { theme: 'light', width: 960, height: 600 })
  await button(page.getByRole('region', { name: 'Update' }), 'Restart to update').click()
  const question = page.getByRole('alertdialog', { name: 'Restart to update?' })
  await shows(question, 'This ends your call in #general.')
  await shows(question, '1 terminal stops.')
  expect(existsSync(newImage)).toBe(false)
  await button(question, 'Restart now').click()
  expect(await app.main.exited).toBe(0)
  expect([existsSync(oldImage), existsSync(newImage)]).toEqual([false, true])
  const [entry = ''] = readdirSync(join(home, 'autostart'))
  expect(readFileSync(join(home, 'autostart', entry), 'utf8')).toContain(`Exec=${newImage} --user-data-dir `)
})
