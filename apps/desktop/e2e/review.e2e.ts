import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { hostilePdf } from '../src/renderer/review/hostileContent'
import { openApp } from './support'

const frameTitled = (page: Page, title: string) => page.locator(`iframe[title="${title}"]`).contentFrame()

it('a posted page, a foreign browser address and a scripted PDF reach nothing of the app', async () => {
  const app = await openApp({ env: { VARLO_START_PATH: '/harness.html' } })
  const { page } = app
  const escapes: string[] = []
  page.on('dialog', (dialog) => escapes.push(dialog.message()))
  page.on('request', (request) => request.url().includes('example.com') && escapes.push(request.url()))
  await page.reload()
  const planted = await page.evaluate(() => [localStorage.getItem('varlo.session'), document.cookie])
  expect(planted).toEqual(['demo-login-marker-q7k2x', 'varlo_session=demo-login-marker-q7k2x'])

  const probes = await frameTitled(page, 'Hostile page').locator('#report[data-done]').textContent()
  const { origin, ...reached } = JSON.parse(probes ?? '')
  expect([origin, ...Object.values(reached)]).toEqual(['null', ...Array(7).fill('blocked: SecurityError')])

  const refusal = [{ type: 'ready' }, { state: 'waiting' }, { type: 'error', message: 'Invalid browser URL.' }]
  const events = async () => JSON.parse((await page.locator('#browser-frame-report').textContent()) ?? '')
  await expect.poll(events).toMatchObject(refusal)
  await page.locator('#browser-frame-reconnect').click()
  await expect.poll(events).toMatchObject([...refusal, ...refusal])

  await page.locator('iframe[title="Posted PDF"]').scrollIntoViewIfNeeded()
  await frameTitled(page, 'Posted PDF').locator('canvas').waitFor()
  expect([hostilePdf().byteLength, escapes]).toEqual([641, []])
})

it('the review pages draw their states without a room', async () => {
  const app = await openApp({ env: { VARLO_START_PATH: '/browser-harness.html' } })
  const { page } = app
  for (const [address, words] of Object.entries({
    'browser-harness.html': 'asks for control',
    'browser-harness.html?state=watcher': 'Waiting for whoever is in control',
    'browser-harness.html?state=start': 'Ended after 10 minutes without input.',
    'browser-harness.html?state=other': "Shared browsers aren't set up",
    'browser-harness.html?state=settings': 'browser minutes',
    'cloud-harness.html': 'It may cost money until it stops.',
    'cloud-harness.html?state=add&theme=light': "Cloud machines aren't configured yet.",
    'update-harness.html': 'Version 0.2.1 is ready',
    'update-harness.html?state=test&login=approval': 'Allow Varlo Roda in System Settings',
    'space-harness.html?as=ben': 'Watching: Ana is in control',
    'space-harness.html?stage=ended': 'Space no longer shared',
  })) {
    await page.goto(new URL(address, page.url()).href)
    await page.getByText(words).waitFor()
    expect(await page.locator('html').getAttribute('data-theme')).toBe(address.includes('light') ? 'light' : 'dark')
  }

  await page.goto(new URL('space-harness.html', page.url()).href)
  await frameTitled(page, "Playtest, you're in control")
    .getByAltText(/^Sample Space/)
    .waitFor()
  await page.getByRole('button', { name: 'Suggest', exact: true }).click()
  expect(await page.locator('body').getAttribute('data-last-action')).toBe('setAccess:suggest')
  expect(app.pageErrors).toEqual([])
})
