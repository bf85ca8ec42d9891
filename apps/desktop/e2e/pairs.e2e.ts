import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { makeTeam, personCalled, signUp } from '@varlo/backend/testing'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import {
  accessibilityFaults,
  button,
  dialog,
  inShell,
  openApp,
  openSettings,
  openTeam,
  pastePicture,
  shows,
} from './support'
import { type PairPerson, pairBox, pairMessages, pairWith } from './support/pairs'
import { runVarlo } from './support/runVarlo'
import { samplePng } from './support/sampleFiles'

const WRONG_CODE = "That code didn't work. It may be mistyped, already used, or more than 10 minutes old."

it('people of two teams and of none pair by codes, talk, send a file and leave', async () => {
  const { ana, host } = await openTeam(['Ana'])
  const { bo } = await makeTeam(host, ['Bo'], 'Kelp')
  const [bos, cys] = await Promise.all([
    openApp({ host, person: personCalled('Bo') }),
    openApp({ host, person: personCalled('Cy') }),
  ])
  const faults: string[] = []
  async function look(app: typeof bos, name: string) {
    faults.push(...(await accessibilityFaults(app.page)).map((fault) => `${name}, ${fault}`))
    for (const theme of ['dark', 'light'] as const) await app.screenshot(`.cache/shots/${name}-${theme}.png`, { theme })
  }

  await button(ana.page, 'Start or join a Pair').click()
  await button(ana.page, 'New Pair').click()
  await ana.page.getByRole('heading', { name: 'Pair: Waiting for someone to join' }).waitFor()
  const first = await shownCode(ana.page)
  await look(ana.app, 'pair-code')
  await ana.page.keyboard.press('Escape')
  await pairBox(ana.page).and(ana.page.locator(':focus')).waitFor()
  await inShell(bos.page, 'Kelp')
  await joinWith(bos.page, `varlo pair ${first.toLowerCase().replaceAll('-', ' _')} `)
  await bos.page.getByRole('heading', { name: 'Pair with Ana' }).waitFor()

  await shows(cys.page, 'No Pairs yet')
  await joinWith(cys.page, first)
  await shows(cys.page, WRONG_CODE)
  await look(cys, 'pair-no-team')
  const field = cys.page.getByRole('textbox', { name: 'Pair code' })
  await field.fill('cedar 7350 heron 2169')
  await shows(cys.page, 'Single-use code')
  await field.press('Enter')
  await shows(cys.page, WRONG_CODE)
  await field.fill((await anotherCode(ana.page)).toLowerCase())
  await field.press('Enter')
  await cys.page.getByRole('heading', { name: 'Pair with Ana and Bo' }).waitFor()

  const agentId = await bo.mutation(api.agents.add, { name: 'Scout', connection: 'cli' })
  const { secret } = await bo.mutation(api.agents.createKey, { agentId, name: 'CI', scopes: ['pairs.join'] })
  const asScout = async (name: string, args: object) =>
    runVarlo(host, secret, ['call', name, ...Object.entries(args).map((pair) => pair.join('='))])
  await asScout('pairs.join', { code: await anotherCode(ana.page) })
  await ana.page.keyboard.press('Escape')
  const pairId = (await bo.query(api.pairs.list, {}))[0]?.pairId

  await pairBox(ana.page).fill('Is the **tide table** ready?')
  await pairBox(ana.page).press('Enter')
  await shows(pairMessages(bos.page), 'tide table')
  await expect.poll(() => pairBox(ana.page).inputValue()).toBe('')
  await asScout('pairs.post', { pairId, text: 'Nearly: two harbours are left.' })
  await pastePicture(pairBox(cys.page), 'tides.png', samplePng(400, 200))
  await button(cys.page, 'Send').click()
  const image = pairMessages(ana.page).locator('.attachments img')
  await expect
    .poll(() => image.evaluate((shown: HTMLImageElement) => shown.naturalWidth), { timeout: 15_000 })
    .toBe(400)
  const savedFrom = ana.page.evaluate(() => new Promise<string>((open) => Object.assign(window, { open })))
  await image.click()
  await button(ana.page, 'Download').click()
  const { headers } = await fetch(await savedFrom)
  expect(headers.get('content-disposition')).toMatch(/^attachment;.*tides\.png/)
  await ana.page.keyboard.press('Escape')
  await button(ana.page, "Who's in this Pair, 3 people").click()
  await shows(ana.page.getByRole('list', { name: 'Agents' }), "Bo's")
  await look(ana.app, 'pair')
  expect(await ana.page.locator('body').innerText()).not.toMatch(/Kelp|@example/)
  await ana.page.keyboard.press('Escape')

  await leave(cys.page)
  await shows(cys.page, 'No team yet')
  await leave(bos.page)
  await shows(bos.page, 'No Pairs yet')
  await shows(ana.page, 'This Pair ended when only one person remained. History is read-only.')
  await shows(pairMessages(ana.page), 'two harbours')
  expect(await pairBox(ana.page).count()).toBe(0)
  expect(await button(ana.page, 'Make a code').count()).toBe(0)

  for (let guess = 0; guess < 10; guess++) await bo.mutation(api.pairs.join, { code: `GUESS-${guess}` })
  await joinWith(bos.page, 'one more')
  await shows(bos.page, 'Too many wrong codes. Try again in 10 minutes.')
  expect(faults).toEqual([])
}, 240_000)

it('a Pair is read only once its first unread message is loaded, and not under Settings', async () => {
  const { ana, host } = await openTeam(['Ana'])
  const { page } = ana
  const bo = await signUp(host, 'Bo')
  const pairId = await pairWith(bo, ana)
  const say = (text: string) => bo.mutation(api.pairs.post, { pairId, text })
  for (let number = 1; number <= 430; number++) await say(`Message ${number}`)

  await button(page, /^Bo ?, 430 unread/).click()
  await page.getByText('More unread messages above.').waitFor()
  await expect.poll(() => page.locator('[data-row]').count(), { timeout: 15_000 }).toBe(400)
  expect(await unreadOf(ana, pairId)).toBe(430)
  await pairMessages(page).evaluate((list) => list.scrollTo(0, 0))
  await expect.poll(() => unreadOf(ana, pairId), { timeout: 15_000 }).toBe(0)
  await shows(pairMessages(page), 'Message 32')

  await openSettings(page, 'Appearance')
  await say('Meanwhile')
  await page.getByText(', 1 unread').waitFor({ state: 'attached' })
  await expect.poll(() => page.locator('[data-row]').count()).toBe(431)
  expect(await unreadOf(ana, pairId)).toBe(1)
  await page.keyboard.press('Escape')
  await expect.poll(() => unreadOf(ana, pairId), { timeout: 15_000 }).toBe(0)

  await button(page, /^Who's in this Pair/).click()
  await button(page, 'End this Pair for everyone').click()
  await button(page, 'End Pair').click()
  await shows(page, 'This Pair has ended. History is read-only.')
  await ana.mutation(api.pairs.leave, { pairId })
  await shows(page, "You're no longer in this Pair.")
})

async function unreadOf(person: PairPerson, pairId: Id<'pairs'>): Promise<number> {
  return (await person.query(api.pairs.get, { pairId })).unread
}

function shownCode(page: Page): Promise<string> {
  return dialog(page, 'Pair code')
    .getByRole('img', { name: /^Pair code / })
    .innerText()
}

async function anotherCode(page: Page): Promise<string> {
  await page.keyboard.press('Escape')
  await dialog(page, 'Pair code').waitFor({ state: 'detached' })
  await button(page, 'Make a code').click()
  return shownCode(page)
}

async function joinWith(page: Page, typed: string): Promise<void> {
  await button(page, 'Start or join a Pair').first().click()
  await button(page, 'Join with a code').click()
  await page.keyboard.type(typed)
  await page.keyboard.press('Enter')
}

async function leave(page: Page): Promise<void> {
  await button(page, /^Who's in this Pair/).click()
  await button(page, 'Leave this Pair').click()
  await button(page, 'Leave').click()
}
