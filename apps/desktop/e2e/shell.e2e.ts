import { once } from 'node:events'
import { createServer } from 'node:net'
import { api } from '@varlo/backend/api'
import { pairMachine } from '@varlo/backend/testing'
import type { Locator, Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { inShell, openSettings, openTeam } from './support'

it('links this computer by itself and keeps its bridge running, but links it not again once it was unlinked', async () => {
  const { ana } = await openTeam(['Ana'], { bridge: true })
  const machines = () => ana.query(api.machines.list, {})
  const name = process.platform === 'darwin' ? "Ana's Mac" : "Ana's computer"
  await ana.page.getByText('This computer is linked.').waitFor()
  await expect.poll(machines).toMatchObject([{ name, online: true }])

  const started = () => [...ana.app.log().matchAll(/\[bridge] started pid=(\d+)/g)].map(([, pid]) => Number(pid))
  const running = () => ana.app.log('bridge.log').match(/Bridge running\./g)?.length
  await expect.poll(running).toBe(1)
  process.kill(started().at(-1) ?? Number.NaN, 'SIGKILL')
  await ana.page.getByText("This computer's bridge stopped, and its terminals ended. It's starting again.").waitFor()
  await expect.poll(() => started().length).toBe(2)
  await expect.poll(running).toBe(2)

  for (const { machineId } of await machines()) await ana.mutation(api.machines.unlink, { machineId })
  await expect.poll(() => ana.page.evaluate(() => globalThis.varlo?.bridgePairing?.())).toEqual({ status: 'unpaired' })
  const calls = sentFrames(ana.page)
  await ana.page.reload()
  // By the time a page of Settings has its answers, a code would long have been asked for.
  const settings = await openSettings(ana.page, 'Members')
  await settings.getByRole('switch').click()
  await expect.poll(() => calls.join()).toContain('teams:setInviteReminders')
  expect(calls.join()).not.toContain('machines:createPairingCode')
})

it('says so while the room is stopped, and goes on by itself when it is back', async () => {
  const { host, ana } = await openTeam(['Ana'])
  const settings = await openSettings(ana.page, 'Members')
  const notice = ana.page.getByText("Can't reach the room.")

  await expect.poll(() => settings.getByRole('switch', { name: 'Invite reminders' }).isEnabled()).toBe(true)

  // With its port taken, the app can't start the room again.
  await host.kill()
  const squatter = createServer((socket) => socket.destroy()).listen(Number(new URL(host.url).port), '127.0.0.1')
  onTestFinished(() => void squatter.close())
  await once(squatter, 'listening')
  await notice.waitFor()
  await settings.getByRole('switch', { name: 'Invite reminders' }).click()

  squatter.close()
  await notice.waitFor({ state: 'hidden' })
  await expect.poll(() => ana.query(api.teams.settings, {})).toMatchObject({ inviteReminders: 'off' })
})

it('works by keyboard alone with a visible focus, and moves nothing when motion is reduced', async () => {
  const { host, ana } = await openTeam(['Ana'])
  const { page } = ana
  await page.emulateMedia({ reducedMotion: 'reduce' })
  const run = await (await pairMachine(host, ana)).start(ana)
  await run.report('working')
  const roster = page.getByRole('list', { name: 'Roster' })
  await roster.getByText('Working').waitFor()

  const gear = page.getByRole('button', { name: 'Settings', exact: true })
  await tabTo(page, gear, 'Shift+Tab')
  await page.keyboard.press('Enter')
  await tabTo(page, page.getByRole('button', { name: 'Members' }))
  await page.keyboard.press('Enter')
  await tabTo(page, page.getByRole('button', { name: 'Invite someone' }))
  await page.keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Invite someone' }).waitFor()
  expect(await page.evaluate(() => document.getAnimations().length)).toBe(0)
  await page.keyboard.press('Escape')

  await tabTo(page, page.getByRole('button', { name: 'Appearance' }), 'Shift+Tab')
  await page.keyboard.press('Enter')
  await tabTo(page, page.getByRole('radio', { name: 'Dark' }))
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Escape')
  await expect.poll(() => isFocused(gear)).toBe(true)

  await page.reload()
  await inShell(page)
  expect(await page.locator('html').getAttribute('data-theme')).toBe('light')
  await roster.getByText('Working').waitFor()
  const drawn = await roster.innerHTML()
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 300)))
  expect(await roster.innerHTML()).toBe(drawn)
})

function sentFrames(page: Page): string[] {
  const frames: string[] = []
  page.on('websocket', (socket) => socket.on('framesent', ({ payload }) => frames.push(String(payload))))
  return frames
}

async function tabTo(page: Page, control: Locator, key = 'Tab'): Promise<void> {
  await control.waitFor()
  for (let presses = 0; presses < 40 && !(await isFocused(control)); presses++) await page.keyboard.press(key)
  expect(await isFocused(control)).toBe(true)
  expect(await control.evaluate((element) => getComputedStyle(element).outlineStyle)).toBe('solid')
}

function isFocused(control: Locator): Promise<boolean> {
  return control.evaluate((element) => element === document.activeElement)
}
