import type { Browser, Locator, Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { framesAskedFor, openSamples, startBrowser } from './support/samplesPage'

let browser: Browser
let page: Page
let sheet: Locator
let errors: Error[]

beforeAll(async () => {
  browser = await startBrowser()
})

beforeEach(async () => {
  page = await openSamples(browser)
  sheet = page.getByRole('region', { name: 'The dark theme' })
  errors = []
  page.on('pageerror', (error) => errors.push(error))
})

afterEach(async () => {
  await page.close()
  expect(errors).toEqual([])
})

afterAll(() => browser.close())

const button = (name: string) => sheet.getByRole('button', { name, exact: true })
const expectFocus = (target: Locator) => expect.poll(() => target.evaluate((it) => it.matches(':focus'))).toBe(true)
const expectGone = (target: Locator) => target.waitFor({ state: 'detached' })

describe('a dialog', () => {
  it('starts on its first field, submits on Enter and gives the focus back', async () => {
    await button('Dialog').press('Enter')
    const dialog = page.getByRole('dialog', { name: 'Start a run' })
    await expectFocus(dialog.getByRole('textbox', { name: 'Title' }))

    await dialog.getByRole('button', { name: 'Start run' }).press('Tab')
    await expectFocus(dialog.getByRole('button', { name: 'Close' }))

    await dialog.getByRole('textbox', { name: 'Title' }).press('Enter')
    await page.getByText('Run started.').waitFor()
    await expectFocus(button('Dialog'))
  })

  it('closes when the mouse goes down on the page around it, not when a drag from inside ends there', async () => {
    await button('Dialog').click()
    const dialog = page.getByRole('dialog')
    await dialog.getByRole('heading').hover()
    await page.mouse.down()
    await page.mouse.move(5, 5)
    await page.mouse.up()
    expect(await dialog.count()).toBe(1)

    await page.mouse.down()
    await expectGone(dialog)
    await expectFocus(button('Dialog'))
  })

  it("opened from a menu starts on its marked control and returns to the menu's button", async () => {
    await button('More actions').press('Enter')
    await page.getByRole('menuitem', { name: 'Unlink this machine' }).press('Enter')
    await expectFocus(page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }))
    await page.keyboard.press('Escape')
    await expectFocus(button('More actions'))
  })
})

it('Escape closes one layer at a time and reaches no view behind', async () => {
  await button('Drawer').click()
  const drawer = page.locator('.drawer')
  await expectFocus(drawer)
  await drawer.getByRole('button', { name: 'Start a run' }).click()
  const dialog = page.getByRole('dialog', { name: 'Start a run' })
  await dialog.getByRole('combobox', { name: 'Logins' }).press('Enter')
  await expectFocus(page.getByRole('option', { name: 'Machine default' }))
  await page.evaluate(() =>
    window.addEventListener('keydown', () => {
      throw new Error('A key reached the window.')
    }),
  )

  await page.keyboard.press('Escape')
  await expectFocus(dialog.getByRole('combobox', { name: 'Logins' }))
  await page.keyboard.press('Escape')
  await expectGone(dialog)
  await expectFocus(drawer.getByRole('button', { name: 'Start a run' }))
  await page.keyboard.press('Escape')
  await expectGone(drawer)
  await expectFocus(button('Drawer'))
})

it('a combobox picks its first match on Enter, and clears before it lets Escape close the dialog', async () => {
  await button('Dialog').click()
  const dialog = page.locator('.dialog')
  await expectFocus(dialog.getByRole('textbox', { name: 'Title' }))
  const search = dialog.getByRole('combobox', { name: 'Repos' })
  await search.pressSequentially('harb')
  await page.locator('[role="option"][data-highlighted]').waitFor()
  await search.press('Enter')
  await dialog.getByText('tidewater/harbour-board').waitFor()
  expect(await search.inputValue()).toBe('')

  await search.pressSequentially('none such')
  await search.press('Escape')
  expect(await search.inputValue()).toBe('')
  await search.press('Escape')
  expect(await dialog.count()).toBe(1)
  await search.press('Escape')
  await expectGone(dialog)
})

it('arrow keys choose in a track, but only move where a choice saves at once', async () => {
  await sheet.getByRole('radio', { name: 'In a shared terminal' }).press('ArrowRight')
  await sheet.getByRole('radio', { name: 'As a thread', checked: true }).waitFor()

  const access = sheet.getByRole('group', { name: 'Teammates can' })
  const chosen = access.getByRole('button', { pressed: true })
  await chosen.click()
  await chosen.press('ArrowLeft')
  await expectFocus(access.getByRole('button', { name: 'Suggest' }))
  expect(await chosen.textContent()).toBe('Ask for control')
  await page.keyboard.press('Space')
  expect(await chosen.textContent()).toBe('Suggest')
})

it('a switch flips on Space and on its other half, never on the half that is on', async () => {
  const sounds = sheet.getByRole('switch', { name: 'Sounds' })
  await sounds.getByText('On').click()
  expect(await sounds.isChecked()).toBe(true)
  await sounds.getByText('Off').click()
  expect(await sounds.isChecked()).toBe(false)
  await sounds.press('Space')
  expect(await sounds.isChecked()).toBe(true)
})

it('a hint shows for the keyboard and over a disabled option, and describes unless it only repeats the name', async () => {
  await button('Takes a while').press('Tab')
  await page.getByRole('tooltip', { name: 'Pin to the channel' }).waitFor()
  expect(await button('Pin').getAttribute('aria-description')).toBe('Pin to the channel')
  expect(await button('People').getAttribute('aria-description')).toBeNull()

  await button('Take control').hover()
  await page.getByRole('tooltip', { name: 'This machine allows at most' }).waitFor()
  await page.mouse.move(5, 5)
  await expectGone(page.getByRole('tooltip', { name: 'This machine allows at most' }))
})

it('a context menu opens from the keyboard', async () => {
  await button('Right-click').press('Shift+F10')
  const menu = page.getByRole('menu', { name: 'Machine' })
  await expectFocus(menu)
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.getByText('Copied.').waitFor()
  await expectFocus(button('Right-click'))
})

it('characters move only while they are in sight', async () => {
  await page.getByRole('tab', { name: 'Crowd' }).click()
  await page.getByRole('radio', { name: 'working' }).click()
  const crowd = page.locator('.samples-sheet')
  await crowd.evaluate((element) => element.style.setProperty('translate', '0 200vh'))
  await expect.poll(() => framesAskedFor(page, 300)).toBe(0)
  await crowd.evaluate((element) => element.style.removeProperty('translate'))
  await expect.poll(() => framesAskedFor(page, 300)).toBeGreaterThan(0)
})

it('what moves without end soon rests, each in its state, and moves again under the pointer', async () => {
  const face = sheet.locator('.halo[data-state="working"]')
  const turningRings = () =>
    face.evaluate(
      (halo) => halo.getAnimations({ subtree: true }).filter(({ playState }) => playState === 'running').length,
    )
  await expect.poll(turningRings).toBe(1)
  await expect.poll(() => framesAskedFor(page, 500), { timeout: 20_000 }).toBe(0)
  await expect.poll(turningRings, { timeout: 20_000 }).toBe(0)
  await face.locator('[data-tool="watch"][opacity="1"]').waitFor()

  await face.hover()
  expect(await turningRings()).toBe(1)
  expect(await framesAskedFor(page, 500)).toBeGreaterThan(0)
  await page.evaluate(() => {
    document.hasFocus = () => false
    window.dispatchEvent(new Event('blur'))
  })
  await expect.poll(turningRings, { timeout: 4000 }).toBe(0)
})

it('with reduced motion nothing moves, yet a new state shows', async () => {
  await sheet.getByRole('img', { name: 'Scout' }).first().scrollIntoViewIfNeeded()
  await expect.poll(() => framesAskedFor(page, 500)).toBeGreaterThan(0)
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await sheet.getByRole('radio', { name: 'working' }).click()
  await sheet.getByRole('img', { name: 'Codex' }).locator('[data-tool="deploy"][opacity="1"]').waitFor()
  await expect.poll(() => framesAskedFor(page, 500)).toBe(0)
  expect(await page.evaluate(() => document.getAnimations().length)).toBe(0)
})
