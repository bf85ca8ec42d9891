import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { signUp } from '@varlo/backend/testing'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it } from 'vitest'
import { button, messageList, openChannel, openTeam, shows } from './support'
import { channelNamed } from './support/channels'
import { pairBox, pairWith } from './support/pairs'

it('keeps what was not sent across a look at another view, and takes a picked mention back', async () => {
  const { ana } = await openTeam(['Ana'], { others: ['Ben'] })
  const { page } = ana
  const { channelId } = await channelNamed(ana)
  await ana.mutation(api.messages.post, { channelId, body: 'Ferry at nine' })
  const inbox = () => button(page.locator('.sidebar'), /^Inbox/).click()
  const inboxBox = page.getByRole('textbox', { name: 'What should an agent do?' })

  await inboxBox.fill('Fix the fares\nAll of them')
  const box = await openChannel(page)
  await box.press('ArrowUp')
  const editor = page.getByRole('textbox', { name: 'Edit message' })
  await editor.press('End')
  await editor.pressSequentially(', or ten')
  await inbox()
  expect(await inboxBox.inputValue()).toBe('Fix the fares\nAll of them')
  await button(page, 'New task').last().click()
  expect(await page.getByLabel('Title').inputValue()).toBe('Fix the fares')
  expect(await page.getByLabel('Description').inputValue()).toBe('All of them')
  await page.getByLabel('Description').press('End')
  await page.keyboard.type(' by June')
  await page.mouse.click(5, 5)
  await button(page, 'New task').last().click()
  expect(await page.getByLabel('Description').inputValue()).toBe('All of them by June')
  await page.keyboard.press('Escape')
  await inboxBox.fill('Count the buoys')
  await button(page, 'New task').last().click()
  expect(await page.getByLabel('Title').inputValue()).toBe('Count the buoys')
  await button(page, 'Create task').click()
  await button(page, 'Edit').click()
  await page.getByLabel('Description').fill('The red ones')
  await page.mouse.click(5, 5)
  expect(await page.getByLabel('Description').inputValue()).toBe('The red ones')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')

  await openChannel(page)
  expect(await editor.inputValue()).toBe('Ferry at nine, or ten')
  await editor.press('Escape')

  await box.pressSequentially('Ask @Be')
  await box.press('Enter')
  await expect.poll(() => box.inputValue()).toBe('Ask @Ben ')
  await box.press('ControlOrMeta+z')
  await expect.poll(() => box.inputValue()).toBe('Ask @Be')
  await box.press('ControlOrMeta+z')
  await expect.poll(() => box.inputValue()).toBe('Ask @B')
})

it('leaves unread, rings for and marks what comes while the window is away', async () => {
  const env = { VARLO_NOTIFY_LOG: join(temporaryFolder(), 'banners') }
  const { ana, ben, host } = await openTeam(['Ana'], { others: ['Ben'], env })
  const { page } = ana
  const banners = () => readFileSync(env.VARLO_NOTIFY_LOG, 'utf8')
  const look = (isHere: boolean) =>
    page.evaluate((here) => {
      document.hasFocus = () => here
      window.dispatchEvent(new Event(here ? 'focus' : 'blur'))
    }, isHere)
  const { channelId } = await channelNamed(ben)
  await ben.mutation(api.messages.post, { channelId, body: 'Before' })
  await openChannel(page)
  await expect.poll(async () => (await channelNamed(ana)).unread).toBe(0)
  await look(false)
  await ben.mutation(api.messages.post, { channelId, body: 'Meanwhile' })
  await ben.mutation(api.messages.post, { channelId, body: 'And more' })
  await shows(page, 'And more')
  await expect.poll(() => messageList(page).innerText()).toMatch(/Before\s+New\s.*Meanwhile/s)

  await look(true)
  const bo = await signUp(host, 'Bo')
  const pairId = await pairWith(bo, ana)
  const unread = async () => (await ana.query(api.pairs.get, { pairId })).unread
  await button(page, 'All conversations').click()
  await button(page, /^Bo/).click()
  await pairBox(page).pressSequentially('Half a')
  await page
    .locator('.pair-composer input[type=file]')
    .setInputFiles({ name: 'fares.txt', mimeType: 'text/plain', buffer: Buffer.from('Car: 12') })
  await look(false)
  await bo.mutation(api.pairs.post, { pairId, text: 'Are you there?' })
  await shows(page, 'Are you there?')
  await expect.poll(() => page.locator('html').getAttribute('data-cue')).toMatch(/^message/)
  await expect.poll(banners).toContain(String.raw`"title":"Bo","body":"Pair\nAre you there?"`)
  expect(await unread()).toBe(1)
  await look(true)
  await expect.poll(unread).toBe(0)
  await openChannel(page)
  await button(page, /^Bo/).click()
  await expect.poll(banners).toMatch(/"dismiss","id":"pair:/)
  expect(await pairBox(page).inputValue()).toBe('Half a')
  await shows(page, 'fares.txt')
})
